/*
 * Lays out two folders of plug-ins, good, broken and forbidden ones, and checks which of them the
 * first search loads. Everything, HOME included, has to be in place before the first
 * CountComponents, because that call sets off the loading. Afterwards the components are used like
 * any others: one adds numbers, and one registers a further component while it is being opened.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/components.h"
#include "host/memory.h"
#include "host/system.h"
#include "host/testing/memory.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;

// One test, because a process loads its plug-ins once.
TEST(PlugIns, LoadInOrderOfNamesAndBrokenOnesArePassedOver) {
  const fs::path folder = scratchFolder() / "halden/Components";
  fs::remove_all(folder);
  fs::create_directories(folder);
  fs::copy(TEST_PLUG_IN, folder / "b.so");
  fs::copy(TEST_PLUG_IN, folder / "c.so");
  std::ofstream(folder / "a-broken.so") << "no shared object";
  fs::copy(TEST_PLUG_IN, folder / "a-cut.so");
  // Unlike the text file above, this one begins like a real shared object and ends too early.
  fs::resize_file(folder / "a-cut.so", 2000);
  std::ofstream(folder / "read me.txt") << "nor this";
  const fs::path home = scratchFolder() / "home", own = home / ".local/lib/halden/Components";
  fs::create_directories(own);
  fs::permissions(own, fs::perms(0755));
  fs::copy(TEST_PLUG_IN, own / "b.so", fs::copy_options::overwrite_existing);
  fs::copy(TEST_PLUG_IN, own / "open.so", fs::copy_options::overwrite_existing);
  setenv("HOME", home.c_str(), 1);

  const LogRecorder log;
  const ComponentDescription any{'test'};
  // Those that memory is too short for are not given up.
  bool isShort = true;
  // n rises until a round passes without a failure. If a plug-in had been dropped for lack of
  // memory in an earlier round, the count below would stay under 4.
  for (int n = 1; isShort; ++n) {
    const MemoryFailure failure(n);
    CountComponents(&any);
    isShort = failure.happened();
  }
  // b.so and c.so bring two components each. The b.so in the home folder adds nothing, nor does
  // open.so, whose folder has the permissions 0755.
  EXPECT_EQ(CountComponents(&any), 4);
  EXPECT_TRUE(log.contains("a-broken.so"));
  EXPECT_TRUE(log.contains("a-cut.so"));
  EXPECT_TRUE(log.contains("open.so: others may enter its folder"));
  // The rounds above have repeated no message, and neither the text file nor the second b.so is
  // worth one.
  EXPECT_EQ(log.lines().size(), 3u);

  const Component adder = FindNextComponent(nullptr, &any);
  ComponentDescription description;
  ASSERT_EQ(GetComponentInfo(adder, &description, nullptr), noErr);
  EXPECT_EQ(description.subtype, 'add ');
  const OwnedInstance instance(OpenComponent(adder));
  // -70000 does not fit into 16 bits, so the parameter and the answer have to keep their full
  // width.
  EXPECT_EQ((callComponent<1, Word, std::int16_t>(instance, -70000, 5)), -69995);

  const OwnedInstance registrar(OpenDefaultComponent('test', 'more'));
  EXPECT_TRUE(registrar);
  // Opening the registrar has registered 'late', the fifth, from within its open operation.
  EXPECT_EQ(CountComponents(&any), 5);
}
