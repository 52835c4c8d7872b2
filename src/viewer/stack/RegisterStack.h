#pragma once

// What moves through images: threads that decode ahead, tools of the mouse, commands and the panel "Stack".
void RegisterStack();
