/*
 * Calls three old entry points directly and checks what they touch: the globals and the count of
 * applications, the table of open files, and the standard output.
 */
#include "foundation/legacy.h"

#include <gtest/gtest.h>

#include "foundation/app_globals.h"
#include "kinemo/legacy.h"
#include "kinemo/library.h"
#include "moviefile/files/open_files.h"

TEST(Legacy, AnApplicationEndsWithTheMemoryThatItLiesIn) {
  EnterMovies();
  auto* globals = reinterpret_cast<const char*>(GetAppGlobals_priv());
  // Globals that begin exactly at the first bound do not count as inside, so neither pass ends
  // anything.
  for (const bool firstPass : {true, false}) DorvikExitToShellPatch_priv(globals, globals + 1, firstPass);
  EXPECT_NE(GetAppGlobals_priv(), nullptr) << "it begins at the bound, not behind it";
  // With the bound one byte lower they are inside. The first pass removes the globals, the second
  // lowers the count.
  DorvikExitToShellPatch_priv(globals - 1, globals + 1, true);
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
  EXPECT_EQ(processRecord().applicationCount, 1);
  DorvikExitToShellPatch_priv(globals - 1, globals + 1, false);
  EXPECT_EQ(processRecord().applicationCount, 0);
}

TEST(Legacy, ForksOfMovieFilesAreRefused) {
  EnterMovies();
  OpenFileRecord file{};
  file.dataRead.reference = 7;
  file.dataWrite.reference = 8;
  for (const std::int16_t reference : {7, 8}) OpenFiles().setReference(reference, &file);
  // 9 belongs to no movie file and passes unchanged.
  for (const std::int16_t reference : {7, 8, 9}) {
    FileCallResult call{0, reference};
    DorvikOpenRFTailPatch_priv(&call);
    EXPECT_EQ(call.result, reference == 9 ? 0 : -54);
    EXPECT_EQ(call.reference, reference == 9 ? 9 : -1);
  }
  // The table points at the local record, which is about to go.
  for (const std::int16_t reference : {7, 8}) OpenFiles().setReference(reference, nullptr);
  ExitMovies();
}

TEST(Legacy, ABackTraceNeedsAPrivateLibrary) {
  testing::internal::CaptureStdout();
  KMDebugShowMeTheBackTrace(0);
  EXPECT_NE(testing::internal::GetCapturedStdout().find("showMeTheBackTrace: failed to"), std::string::npos);
}
