// What an export session keeps.
#pragma once

#include "host/kept.h"
#include "host/memory.h"
#include "kinemo/export_sessions.h"
#include "kinemo/types.h"

struct KMExportSessionRecord : RetiredLate {
  ~KMExportSessionRecord();

  std::uint32_t holds = 1;
  bool ownsMovie = false;
  Movie movie = nullptr;
  Track onlyTrack = nullptr;
  ComponentInstance exporter = nullptr;  // or a choice of conversion.h
  OwnedInstance ownExporter;             // the same, when the session closes it
  OwnedHandle target;
  OSType targetType = 0, fileType = 0, creator = 0;
  std::uint32_t flags = 0;
};

// The property list of a session, and the session of a property list. The second one answers false when
// something is missing or of another kind, or when nobody here can export that way.
[[nodiscard]] OSErr storeSession(const KMExportSessionRecord& session, Handle stored);
bool restoreSession(Handle stored, KMExportSessionRecord* session);
