/*
 * Starts no update check and reports no missing software.
 */
#include "update/missing_software.h"
#include "update/update_check.h"

void DoMovieUpdateCheck_priv(Movie, std::uint32_t) {}
OSErr KMReportMissingSoftware_priv(Word, const ComponentDescription*, Word, std::uint32_t) { return 0; }
