#include "kinemo/other_applications.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

#include "host/clock.h"
#include "host/descriptors.h"
#include "host/launching.h"
#include "host/processes.h"
#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "update/preference_atoms.h"

namespace {

class OtherApplications : public testing::Test {
 protected:
  OtherApplications() { EnterMovies(); }
  ~OtherApplications() override { ExitMovies(); }
  EventRecorder events;
  LaunchRecorder launched;
};

template <typename T>
std::string bytes(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

}  // namespace

TEST_F(OtherApplications, ThePlayerGetsTheAddress) {
  const std::string url = "http://localhost/a.mov";
  EXPECT_EQ(KMOpenURLInPlayer(url.c_str()), fnfErr);  // it is not installed
  const TestProcess player('KNPL');
  EXPECT_EQ(KMOpenURLInPlayer(nullptr), noErr);
  EXPECT_TRUE(player.isInFront());
  EXPECT_TRUE(events.events.empty());
  EXPECT_EQ(KMOpenURLInPlayer(url.c_str()), noErr);
  ASSERT_EQ(events.events.size(), 1u);
  EXPECT_EQ(events.events[0].eventClass, OSType{'GURL'});
  EXPECT_EQ(events.events[0].target, bytes(OSType{'KNPL'}));
  EXPECT_EQ(events.events[0].parameters['----'], url);
}

TEST_F(OtherApplications, TheFileBrowserShowsAFile) {
  const auto path = scratchFolder() / "clip.mov";
  std::ofstream(path) << "clip";
  FSSpec file;
  ASSERT_EQ(NativePathNameToFSSpec(path.c_str(), &file), noErr);
  EXPECT_EQ(KMOpenSelection(&file), noSuchProcessErr);
  const TestProcess browser('HLDS');
  EXPECT_EQ(KMOpenSelection(&file), noErr);
  ASSERT_EQ(events.events.size(), 1u);
  EXPECT_EQ(events.events[0].id, OSType{'sope'});
  EXPECT_FALSE(events.events[0].parameters['fsel'].empty());
  EXPECT_FALSE(browser.isInFront());
}

TEST_F(OtherApplications, PaneAndUpdaterAreOpenedWhereTheyAre) {
  const auto updater = scratchFolder() / "halden/System/Library/Kinemo/Kinemo Updater.app";
  const auto pane = scratchFolder() / "halden/System/Panes/Kinemo.prefPane";
  EXPECT_EQ(KMOpenUpdater(0), fnfErr);
  EXPECT_EQ(KMOpenUpdater(updaterIsTheSystems), fnfErr);
  EXPECT_EQ(KMOpenControlPanel('plgn'), noErr);
  EXPECT_TRUE(launched.opened.empty() && events.events.empty());

  std::filesystem::create_directories(pane.parent_path());
  std::ofstream(pane) << "pane";
  std::ofstream(updater) << "updater";
  EXPECT_EQ(KMOpenUpdater(updaterOpeningIsNoted), noErr);
  EXPECT_EQ(KMOpenControlPanel('none'), noErr);
  EXPECT_TRUE(events.events.empty());
  EXPECT_EQ(KMOpenControlPanel('updt'), noErr);
  EXPECT_EQ(launched.opened, (std::vector<std::string>{updater, pane, pane}));
  ASSERT_EQ(events.events.size(), 1u);
  EXPECT_NE(events.events[0].parameters['----'].find("KMUpdate"), std::string::npos);

  const PreferenceAtoms stored('updt');
  Big<std::uint32_t> time = 0;
  std::uint32_t now = 0;
  GetDateTime(&now);
  EXPECT_TRUE(stored.get('upd!', &time));
  EXPECT_NEAR(time, now, 60);
}
