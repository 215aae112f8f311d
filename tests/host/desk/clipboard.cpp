// The clipboard beside that of the machine. SDL's stand-in keeps the machine's within the process, so the
// test can do what other programs do.
#include "host/scrap.h"

#include <SDL.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "host/memory.h"
#include "tests/support/host_folder.h"
#include "tests/support/real_devices.h"

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

// Gives each test a private runtime folder. The folder member is initialised before the
// constructor's body although it is declared below it, and the environment is set before the
// devices are asked for.
struct MachineClipboard : testing::Test {
  MachineClipboard() {
    fs::create_directory(folder);
    fs::permissions(folder, fs::perms::owner_all);
    setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    useRealDevices();
  }

  static void put(OSType type, const std::string& bytes) {
    EXPECT_EQ(PutScrapFlavor(type, bytes.data(), static_cast<Size>(bytes.size())), noErr);
  }
  static std::string get(OSType type) {
    const OwnedHandle data(QRMemNewHandle(0));
    // An absent flavour reads as "none", so a test can compare it like any other content.
    if (GetScrapFlavorData(type, data) != noErr) return "none";
    return {*Handle{data}, static_cast<std::size_t>(QRMemGetHandleSize(data))};
  }
  static std::string machineText() {
    char* const text = SDL_GetClipboardText();
    std::string copy = text;
    SDL_free(text);
    return copy;
  }

  const fs::path folder = scratchFolder() / "running";
};

}  // namespace

TEST_F(MachineClipboard, CarriesTextsBothWays) {
  // Lengths are given where the bytes hold zeros, which would otherwise end the literal. Returns
  // become line feeds, and the big-endian unit 0x0416 becomes the UTF-8 bytes 0320 0226. The
  // machine's text ends at the first zero, while the program still gets all seven bytes of its own
  // back.
  constexpr struct {
    OSType type;
    std::string_view here, there;
  } copied[] = {
      {'TEXT', "a\rb\351", "a\nb\303\251"},
      {'utxt', {"\0a\0\r\x04\x16", 6}, "a\n\320\226"},
      {'TEXT', {"cut\0off", 7}, "cut"},
      {'moov', "film", ""},
  };
  for (const auto& each : copied) {
    ClearScrap();
    put(each.type, std::string(each.here));
    EXPECT_EQ(machineText(), each.there);
    EXPECT_EQ(get(each.type), each.here);
  }

  // Each kind of line end becomes one return, so \r\n does not count twice. A letter that the
  // one-byte text lacks turns into a question mark but survives as UTF-16.
  constexpr struct {
    const char* there;
    std::string_view roman, unicode;
  } pasted[] = {
      {"a\r\nb\nc\rd", "a\rb\rc\rd", {"\0a\0\r\0b\0\r\0c\0\r\0d", 14}},
      {"\320\226\303\251", "?\351", {"\x04\x16\0\351", 4}},
  };
  for (const auto& each : pasted) {
    SDL_SetClipboardText(each.there);
    EXPECT_EQ(GetScrapFlavors(), (std::vector<OSType>{'TEXT', 'utxt'}));
    EXPECT_EQ(get('TEXT'), each.roman);
    EXPECT_EQ(get('utxt'), each.unicode);
  }
}

TEST_F(MachineClipboard, KeepsWhatCannotBeShared) {
  // Something stands in the way of the file, the folder is open to others, there is none.
  fs::create_directories(folder / "halden-clipboard" / "in the way");
  for (int i = 0; i < 3; ++i) {
    if (i == 1) {
      fs::remove_all(folder / "halden-clipboard");
      fs::permissions(folder, fs::perms::all);
    } else if (i == 2) {
      unsetenv("XDG_RUNTIME_DIR");
    }
    SDL_SetClipboardText("older");
    ClearScrap();
    put('moov', "film");
    put('PICT', "picture");
    // No 'TEXT' may appear here: "older" was on the machine's clipboard before the program cleared
    // it.
    EXPECT_EQ(GetScrapFlavors(), (std::vector<OSType>{'moov', 'PICT'}));
    EXPECT_EQ(get('moov'), "film");
    SDL_SetClipboardText("newer");
    // A newer text from elsewhere replaces all that the program had put, even what was never
    // shared.
    EXPECT_EQ(get('moov'), "none");
    EXPECT_EQ(get('TEXT'), "newer");
  }
  // The second round removed the obstacle, so anything found here would have been written while
  // the folder was open to others or unnamed.
  EXPECT_TRUE(fs::is_empty(folder));
}
