#pragma once

#include "frame/pages/PageRow.h"

// The scanner of the workstation, and what its images are asked about.
PageRow ScannerPage();
