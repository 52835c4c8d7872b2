#pragma once

// Lets the configuration check the texts of routing rules. Part of start-up, before it is loaded.
void RegisterRouting();
