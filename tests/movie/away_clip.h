// A film whose clip lies on a disk that can be taken away and brought back.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>

#include "tests/movie/video.h"
#include "tests/support/host_folder.h"

class ClipOnADisk {
 public:
  ClipOnADisk() {
    std::filesystem::create_directories(disk_);
    const std::string path = disk_ / "clip";
    std::ofstream(path).flush();
    EXPECT_EQ(KMNewDataReferenceFromFullPath(path.c_str(), static_cast<std::uint32_t>(path.size()),
                                             posixPathStyle, 0, dataRef_.out(), &type_),
              noErr);
  }
  void takeAway() const { std::filesystem::rename(disk_, elsewhere_); }
  void bringBack() const { std::filesystem::rename(elsewhere_, disk_); }

  // A red picture that is shown for 600 units.
  Track addTo(Movie movie) const {
    const MemoryTrack track(movie, 'vide', {0, 0, 20, 40}, 0, dataRef_, type_);
    track.add({red}, 600);
    return track;
  }

 private:
  // Lost clips are looked for nearby, but not in hidden folders.
  const std::filesystem::path disk_ = scratchFolder() / "disk", elsewhere_ = scratchFolder() / ".away";
  OwnedHandle dataRef_;
  OSType type_ = 0;
};
