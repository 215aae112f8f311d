// The version of the library, as it was built.
#pragma once

extern "C" const char* KinemoBuiltVersion();
