// New tracks in a movie, and what they play. `path` is the file that errors name.
#pragma once

#include <stdexcept>
#include <string>
#include <type_traits>

#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/easy/errors.h"

namespace easy {

// Where samples can lie that go into no file before the movie is saved (easy::save). It lives as long as the
// movie.
class Memory {
 public:
  Memory() {
    check(PtrToHand("", data_.out(), 0));
    const Handle data = data_;
    check(PtrToHand(&data, dataRef_.out(), sizeof data));
  }
  Handle dataRef() const { return dataRef_; }  // of type 'hndl'

 private:
  OwnedHandle data_, dataRef_;
};

// It lies at the movie's top left, until SetTrackMatrix moves it, and over the tracks before it.
// Without memory the samples go into the file that the movie was made in or opened from, at once.
inline Track newTrack(Movie movie, OSType type, int width, int height, TimeScale scale,
                      const std::string& path, const Memory* memory = nullptr) {
  const Track track = NewMovieTrack(movie, width << 16, height << 16, 0x100);
  check(NewTrackMedia(track, type, scale, memory ? memory->dataRef() : nullptr, memory ? 'hndl' : 0)
            ? noErr
            : GetMoviesError(),
        path);
  return track;
}

// Lets the track go on with so many samples, all alike. Each lasts so long in the time of the media.
inline void addSamples(Track track, Handle description, const void* data, std::size_t size,
                       TimeValue duration, std::int32_t count, const std::string& path) {
  const Media media = GetTrackMedia(track);
  const TimeValue start = GetMediaDuration(media);
  if (TimeValue64{duration} * count > INT32_MAX - start)  // its times have 31 bits
    throw std::runtime_error("A track of \u201c" + path + "\u201d is full. Go on in another one.");
  check(BeginMediaEdits(media), path);
  check(AddMediaSample2(media, data, static_cast<Size>(size), duration, 0,
                        reinterpret_cast<SampleDescriptionHandle>(description), count, 0, nullptr),
        path);
  check(EndMediaEdits(media), path);
  constexpr TimeValue atEnd = -1;  // what is rounded does not add up there
  check(InsertMediaIntoTrack(track, atEnd, start, duration * count, fixedOne), path);
}
// With a record such as ImageDescription.
template <typename Description, std::enable_if_t<!std::is_convertible_v<const Description&, Handle>, int> = 0>
void addSamples(Track track, const Description& description, const void* data, std::size_t size,
                TimeValue duration, std::int32_t count, const std::string& path) {
  OwnedHandle described;
  check(PtrToHand(&description, described.out(), sizeof description));
  addSamples(track, Handle{described}, data, size, duration, count, path);
}

// Text in UTF-8, for a track of type 'text'. The description says how it looks.
inline void addText(Track track, TextDescription look, const std::string& text, TimeValue duration,
                    const std::string& path) {
  look.size = sizeof look;
  look.type = 'text';
  constexpr std::int16_t undetermined = 0x55C4;  // "und", packed: such texts are in UTF-8
  SetMediaLanguage(GetTrackMedia(track), undetermined);
  const std::string sample = std::string{char(text.size() >> 8), char(text.size())} + text;
  addSamples(track, look, sample.data(), sample.size(), duration, 1, path);
}

}  // namespace easy
