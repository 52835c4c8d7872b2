// The filters of all rooms, in their order.
#pragma once

void RegisterFilters();
