#pragma once

#include "frame/pages/PageRow.h"

// The routing rules in the configuration window.
PageRow RulesPage();
