#include "objectmodel/object_tokens.h"

OSErr KMDisposeObjectToken(KMObjectToken) { return 0; }
