// Other programs, inside the library; kinemo/other_applications.h describes the calls.
#pragma once

#include "host/mirel/string.h"
#include "host/processes.h"
#include "kinemo/other_applications.h"

[[nodiscard]] OSErr KMOpenControlPanel_priv(OSType tab);
[[nodiscard]] OSErr KMOpenSelection_priv(const FSSpec* file);
[[nodiscard]] OSErr KMOpenUpdater_priv(std::uint32_t flags);
[[nodiscard]] OSErr KMOpenURLInPlayer_priv(const char* url);

// Opens the item of that name in a folder of the system: as a program, or with its program.
[[nodiscard]] OSErr FerrowOpenSystemApp(OSType folder, MRStringRef name, bool isApplication);

[[nodiscard]] OSErr SendGURLEventToProcess(OSType signature, const char* url);

// The first running program of this signature or type; 0 stands for none. noSuchProcessErr.
[[nodiscard]] OSErr findProcess(OSType signature, OSType type, ProcessSerialNumber* process);
