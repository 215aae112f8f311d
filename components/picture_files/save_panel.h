// Where the user wants a picture.
#pragma once

#include "host/files.h"
#include "referenced_data.h"

// Proposes the file that the data reference names. userCanceledErr when nothing was chosen.
[[nodiscard]] OSErr askWhereToSave(Handle reference, OSType type, DataPlace* chosen);
