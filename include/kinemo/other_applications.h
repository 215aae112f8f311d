// Handing the user over to other programs. All of it is for the main thread.
#pragma once

#include "host/files.h"

// What KMOpenUpdater does. Without the second flag it starts the library's own updater.
enum KMUpdaterFlags : std::uint32_t {
  updaterOpeningIsNoted = 0x1,  // in the preferences, with the time
  updaterIsTheSystems = 0x2,
};

extern "C" {

// The library's pane in the system's preferences, at a tab: 'plgn' plug-in, 'cspd' connection speed, 'updt'
// updates, 'advt' advanced; any other code leaves the tab as it is. Always 0.
OSErr KMOpenControlPanel(OSType tab);

// Shows the file, selected, in the file browser. noSuchProcessErr: none runs.
OSErr KMOpenSelection(const FSSpec* file);

// fnfErr: there is no such program.
OSErr KMOpenUpdater(std::uint32_t flags);

// Brings the movie player to the front, or starts it, and lets it open the address, which may be NULL.
OSErr KMOpenURLInPlayer(const char* url);

}  // extern "C"
