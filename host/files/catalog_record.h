// What file filters get to see of an item.
#pragma once

#include <string>

#include "host/files.h"

// Fills a record, which then refers to `spec`, for the item at a canonical path.
OSErr describeItem(const std::string& path, FSSpec* spec, CatalogRecord* record);
