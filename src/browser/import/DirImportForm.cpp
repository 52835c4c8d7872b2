#include "browser/import/DirImportForm.h"

#include "database/records/Stations.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ImportSettings.h"
#include "frame/services/ServiceAccessors.h"
