// The contents of an atom 'moof'. What is read of it can lie in a file, and in a media.
#include "components/movie_importers/fragment_reader.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  Fragment fragment;
  const FragmentDefaults defaults = readFragmentDefaults(bytes);
  if (!readFragment(bytes, 1000, defaults, &fragment)) return 0;
  for (const TrackFragment& track : fragment.tracks) {
    for (const SampleRun& run : track.runs) {
      if (run.place < 0 || run.count <= 0 || run.end() < run.place || run.end() > fragment.dataEnd)
        std::abort();
    }
  }
  return 0;
}
