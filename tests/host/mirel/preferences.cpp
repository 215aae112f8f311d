/*
 * Reads preferences from their two sources, environment variables for the list of languages and
 * one file per application for the rest. The tests set those variables or write the files first
 * and then compare the answers as text.
 */
#include "host/mirel/preferences.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "host/mirel/array.h"
#include "tests/host/mirel/support.h"
#include "tests/support/host_folder.h"

namespace {

std::string languages() {
  const Owned<MRTypeRef> list(MRCopyPreference(str("VelmarLanguages"), nullptr));
  return textOf(MRStringJoin(static_cast<MRArrayRef>(list.get()), str(" ")));
}

TEST(Preferences, TakeTheLanguagesFromTheEnvironment) {
  struct Case {
    const char *variable, *value, *languages;
  };
  // Each variable counts more than those before it.
  const Case cases[] = {
      {"LANG", "", "en"},
      {"LANG", "C.UTF-8", "en"},
      {"LANG", "de_DE.UTF-8", "de_DE"},
      {"LC_MESSAGES", "POSIX", "en"},
      {"LC_ALL", "ca_ES@valencia", "ca_ES"},
      {"LANGUAGE", "", "ca_ES"},
      {"LANGUAGE", "fr:pt_BR::C", "fr pt_BR en"},
  };
  for (const char* name : {"LANG", "LC_MESSAGES", "LC_ALL", "LANGUAGE"}) unsetenv(name);
  // Variables stay set from case to case, so the order matters: the empty LANGUAGE falls back to
  // ca_ES from LC_ALL.
  for (const Case& c : cases) {
    setenv(c.variable, c.value, 1);
    EXPECT_EQ(languages(), c.languages) << c.variable << "=" << c.value;
  }
}

TEST(Preferences, AreLinesOfTheApplicationsFile) {
  const auto value = [](const char* key, MRStringRef application) {
    return textOf(static_cast<MRStringRef>(MRCopyPreference(str(key), application)));
  };
  std::ofstream(scratchFolder() / "config" / "velmar.Kinemo") << "adjustmentAsync = 3\n";
  std::ofstream(scratchFolder() / "config" / "mirel_tests") << "adjustmentAsync = 4\n";
  EXPECT_EQ(value("adjustmentAsync", str("velmar.Kinemo")), "3");
  // Without an application the value comes from the file mirel_tests.
  EXPECT_EQ(value("adjustmentAsync", nullptr), "4");
  EXPECT_EQ(value("adjustmentImmediate", str("velmar.Kinemo")), "NULL");
  EXPECT_EQ(value("adjustmentAsync", str("velmar.Other")), "NULL");
}

}  // namespace
