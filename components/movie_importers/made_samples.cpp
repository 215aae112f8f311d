#include "made_samples.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <string_view>
#include <utility>

#include "host/lasting.h"
#include "host/mutex.h"
#include "kinemo/data_handlers.h"
#include "memory_data_handler/reference.h"
#include "mp4.h"

namespace {

constexpr TimeScale timeScale = 600;

SampleDescriptionHandle descriptionOf(const MadeSample& sample) {
  return reinterpret_cast<SampleDescriptionHandle>(sample.description);
}

// What is imported is the default of a movie that is made of it, and stays as it is.
bool isImported(const ImportCall& call, Handle dataRef, OSType type) {
  OwnedInstance handler;
  bool isSame = false;
  if (!call.dataRef || type != call.dataRefType) return false;
  const OSErr error =
      OpenADataHandler(call.dataRef, type, nullptr, 0, nullptr, dataRefCanRead, handler.out());
  return error != noErr || DataHCompareDataRef(handler, dataRef, &isSame) != noErr || isSame;
}

// The library writes to movie files only, but cannot tell those of other programs. One that is not there yet is made.
bool hasOwnFile(const ImportCall& call) {
  OwnedHandle dataRef;
  OSType type = 0;
  if (GetMovieDefaultDataRef(call.movie, dataRef.out(), &type) != noErr || !Handle{dataRef}) return false;
  if (isImported(call, dataRef, type)) return false;
  Input input(dataRef, type);
  const OSErr error = input.open();
  return error == fnfErr || (error == noErr && validateNamedMP4(input) == 0);
}

OSErr writeSamples(Media media, const MadeTrack& made) {
  OSErr error = BeginMediaEdits(media);
  if (error != noErr) return error;
  std::int64_t place = 0;
  for (const MadeSample& sample : made.samples) {
    error = AddMediaSample2(media, *Handle{made.data} + place, static_cast<Size>(sample.size),
                            made.sampleDuration, 0, descriptionOf(sample), 1, 0, nullptr);
    if (error != noErr) break;
    place += sample.size;
  }
  const OSErr ended = EndMediaEdits(media);
  return error == noErr ? ended : error;
}

// Data in memory stays until the program ends, since copies of the movie and the clipboard may use it. So the
// same data lies there once, however often it is opened.
class DataInMemory {
 public:
  Handle holding(std::string_view bytes) {
    const std::size_t hash = std::hash<std::string_view>()(bytes);
    const Lock lock(mutex_);
    const auto [first, last] = all_.equal_range(hash);
    const auto found = std::find_if(first, last, [&](const auto& one) { return begins(one.second, bytes); });
    if (found != last) return found->second;
    Handle data = nullptr;
    if (PtrToHand(bytes.data(), &data, static_cast<Size>(bytes.size())) == noErr) all_.emplace(hash, data);
    return data;
  }

 private:
  // Behind them may lie samples that were added since.
  static bool begins(Handle data, std::string_view bytes) {
    return GetHandleSize(data) >= static_cast<Size>(bytes.size()) &&
           std::memcmp(*data, bytes.data(), bytes.size()) == 0;
  }
  Mutex mutex_;
  std::multimap<std::size_t, Handle> all_ GUARDED_BY(mutex_);
};
Lasting<DataInMemory> dataInMemory;

OSErr referToSamples(Media media, const MadeTrack& made) {
  std::int64_t place = 0;
  OSErr error = noErr;
  for (const MadeSample& sample : made.samples) {
    SampleRefRecord reference{};
    reference.dataOffset = place;
    reference.dataSize = static_cast<std::uint32_t>(sample.size);
    reference.durationPerSample = made.sampleDuration;
    reference.numberOfSamples = 1;
    if (error == noErr)
      error = AddMediaSampleReferences64(media, descriptionOf(sample), 1, &reference, nullptr);
    place += reference.dataSize;
  }
  return error;
}

OSErr addTrack(const ImportCall& call, const MadeTrack& made, Handle memory) {
  const Track track = NewMovieTrack(call.movie, made.width << 16, made.height << 16, 0);
  if (!track) return GetMoviesError();
  const Media media = NewTrackMedia(track, made.mediaType, timeScale, memory, memory ? 'hndl' : 0);
  const OSErr error = !media   ? GetMoviesError()
                      : memory ? referToSamples(media, made)
                               : writeSamples(media, made);
  return finishTrack(call, track, error);
}

// Photos are large: a program that opens a thousand of them, one after the other, would run out of memory. So theirs
// goes with the last media that reads it.
OSErr addLargeTrack(const ImportCall& call, MadeTrack made) {
  const struct {
    Handle data;
    std::uint8_t nameLength = 0;
    Big<std::uint32_t> atomSize = 8, atomType = sharedMemoryAtom;
  } shared{made.data};
  constexpr Size sharedSize = sizeof(Handle) + 1 + 8;
  OwnedHandle reference;
  OwnedInstance reader;  // the first one
  OSErr error = PtrToHand(&shared, reference.out(), sharedSize);
  if (error == noErr)
    error = OpenADataHandler(reference, 'hndl', nullptr, 0, nullptr, dataRefCanRead, reader.out());
  if (error != noErr) return error;
  made.data.release();  // now it is the readers'
  return addTrack(call, made, reference);
}

}  // namespace

OSErr addMadeTrack(const ImportCall& call, MadeTrack made) {
  if (hasOwnFile(call) && addTrack(call, made, nullptr) == noErr) return noErr;
  const std::string_view bytes(*Handle{made.data}, static_cast<std::size_t>(GetHandleSize(made.data)));
  constexpr std::size_t large = 1 << 16;
  if (bytes.size() >= large) return addLargeTrack(call, std::move(made));
  const Handle data = dataInMemory->holding(bytes);
  OwnedHandle reference;
  const OSErr error = data ? PtrToHand(&data, reference.out(), sizeof data) : OSErr{memFullErr};
  return error == noErr ? addTrack(call, made, reference) : error;
}
