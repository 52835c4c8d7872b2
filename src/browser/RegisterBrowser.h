// What the room of the browser brings to the program.
#pragma once

void RegisterBrowser();
