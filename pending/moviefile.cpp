#include "moviefile/open_files.h"

// No file can be open yet.
OSErr RemoveFileFromGlobals_priv(OpenFileRecord*) { return -2021; }
