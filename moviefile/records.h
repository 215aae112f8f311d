// What a movie keeps of where it comes from, and how far it has arrived.
#pragma once

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/types.h"

// An importer that is still loading, in MovieImporting::loadingImporters.
struct LoadingImporter {
  ComponentInstance importer;
  KMIdleManager idleManager;
};

// Importers that still load.
struct MovieImporting {
  Handle loadingImporters;  // of LoadingImporter
  std::int32_t error;       // of the last importer that failed
  bool suppressInteraction;
  bool hasStructureListener, structureWasTold;  // whoever opened the movie wants to know when it has tracks
  bool hasFragmentImporter;
};

// Where the media's data is.
struct MovieReferences {
  Handle defaultDataRef;
  OSType defaultDataRefType;
  Handle anchorDataRef;  // where the movie comes from, when that is not where new data goes
  OSType anchorDataRefType;
  Handle fileType;  // the atom 'ftyp' that the movie is saved with
  bool fileTypeEnabled;
  bool resolveCancelled;  // the user gave up the search for a missing file
  bool noBackPointerUpdates;
};

// How far the movie's data has arrived.
struct MovieLoading {
  std::int32_t status;
  struct MovieArrival* arrival;  // see moviefile/arriving/time_table.h
  struct OpaqueKMMovieStatus* statusObject;
  std::int32_t playabilityListenerCount, notifiedPlayabilityState, currentPlayabilityState;
  std::int32_t nopeValue;
  bool nopeChanged;
};
