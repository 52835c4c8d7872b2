#pragma once

#include "frame/pages/PageRow.h"

#include <vector>

struct Command;

// The pages of the configuration objects in this room. Part of start-up.
void RegisterPages();

// The commands that open the configuration.
std::vector<Command> ConfigurationCommands();

std::vector<PageRow> ViewerPages();   // how images and windows look and behave
std::vector<PageRow> ExchangePages(); // with other programs and machines
std::vector<PageRow> FolderPages();   // where images are kept
PageRow HangingProtocolPage();
PageRow MailPage();
