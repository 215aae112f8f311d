// Making a film of pictures, sound, chapters and titles.
#pragma once

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "kinemo/easy/new_movie.h"
#include "kinemo/easy/pictures.h"
#include "kinemo/easy/titles.h"
#include "kinemo/easy/tracks.h"

namespace easy {

// What is added follows what is there, also clips that InsertMovieSegment has brought; sound begins at the start, and
// what of it is longer than the pictures is heard without any: DeleteMovieSegment takes it away.
class NewFilm {
 public:
  NewFilm(const std::string& path, int width, int height) : movie_(path), width_(width), height_(height) {}
  operator Movie() const { return movie_; }
  operator Word() const { return Movie{movie_}; }  // for calls to components

  // Saved as it is, with four bytes for each pixel: examples/exporter makes a small film of a large one.
  void add(const Canvas& canvas, double seconds) {
    std::string data;
    for (int y = 0; y < canvas.height(); ++y) data.append(canvas.row(y), 4 * std::size_t(canvas.width()));
    for (std::size_t alpha = 0; alpha < data.size(); alpha += 4)
      data[alpha] = '\xFF';  // or others see through it
    addFrame('raw ', canvas.width(), canvas.height(), data, seconds);
  }
  // A picture as its codec reads it.
  void addFrame(OSType codec, int width, int height, const std::string& data, double seconds) {
    movie_.checkIsNotSaved();
    ImageDescription image{};
    image.size = sizeof image;
    image.codec = codec;
    image.width = static_cast<std::int16_t>(width);
    image.height = static_cast<std::int16_t>(height);
    image.depth = 32;
    image.colorTableID = -1;
    // Each lasts until the sum of all, so that what is rounded does not add up.
    const TimeValue before = timeIn(timeScale, seconds_);
    seconds_ += seconds;
    const TimeValue duration = timeIn(timeScale, seconds_) - before;
    // Only now, or sound alone would play in an empty window.
    if (!pictures_) pictures_ = newTrack('vide', width_, height_, timeScale);
    const TimeValue start = GetTrackDuration(pictures_), end = endOfPictures();
    addSamples(pictures_, image, data.data(), data.size(), std::max<TimeValue>(duration, 1), 1,
               movie_.path());
    if (end > start) check(InsertEmptyTrackSegment(pictures_, start, end - start), movie_.path());
  }

  // One channel, with levels from -1 to 1.
  void addSound(const std::vector<float>& levels, int rate) {
    if (levels.empty()) return;
    std::vector<Big<std::int16_t>> data;
    for (const float level : levels)
      data.push_back(static_cast<std::int16_t>(std::lround(std::clamp(level, -1.f, 1.f) * 32767)));
    AudioStreamBasicDescription format{};
    format.sampleRate = rate;
    format.format = 'lpcm';
    format.formatFlags = audioIsSigned | audioIsPacked | audioIsBigEndian;
    format.bytesPerPacket = format.bytesPerFrame = 2;
    format.framesPerPacket = format.channelsPerFrame = 1;
    format.bitsPerChannel = 16;
    OwnedHandle sound;
    check(KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvlo',
                                   reinterpret_cast<SoundDescriptionHandle*>(sound.out())));
    const Track track = newTrack('soun', 0, 0, rate);
    addSamples(track, Handle{sound}, data.data(), 2 * data.size(), 1, static_cast<std::int32_t>(data.size()),
               movie_.path());
  }

  // What is heard of another film, or of a sound file.
  void addSoundOf(Movie movie) {
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      const Track track = GetMovieIndTrack(movie, i);
      OSType type = 0;
      GetMediaHandlerDescription(GetTrackMedia(track), &type, nullptr, nullptr);
      if (type != 'soun' || !GetTrackEnabled(track)) continue;  // it may have other languages
      const Track copy = newTrack('soun', 0, 0, GetMediaTimeScale(GetTrackMedia(track)));
      SetTrackVolume(copy, GetTrackVolume(track));
      // Without these two the film would refer to the other one's file.
      check(BeginMediaEdits(GetTrackMedia(copy)), movie_.path());
      check(InsertTrackSegment(track, copy, 0, GetTrackDuration(track), 0), movie_.path());
      check(EndMediaEdits(GetTrackMedia(copy)), movie_.path());
    }
  }

  // One sample in a track of its own, for media of any other kind.
  template <typename Description>
  void addTrack(OSType type, int width, int height, const Description& description, const std::string& data,
                double seconds) {
    addSamples(newTrack(type, width, height, timeScale), description, data.data(), data.size(),
               timeIn(timeScale, seconds), 1, movie_.path());
  }

  // A chapter lasts until the next one begins, the last one to the end. They may come in any order, and before the
  // pictures that they are about.
  void addChapter(const std::string& name, double start) {
    movie_.checkIsNotSaved();
    if (!(start >= 0))
      throw std::runtime_error("The chapter \u201c" + name + "\u201d begins before the film.");
    chapters_.push_back({name, timeIn(timeScale, start)});
  }

  // The language is written as in "de" or "en_US".
  void addTitle(const std::string& title, const std::string& language) {
    movie_.checkIsNotSaved();
    Titles(movie_).add({title, language});
  }

  void save() {
    addChapterTrack();
    movie_.save();
  }
  void save(const std::string& path) {
    addChapterTrack();
    easy::save(movie_, path);
  }

 private:
  static constexpr TimeScale timeScale = 600;
  struct Chapter {
    std::string name;
    TimeValue start;
  };

  Track newTrack(OSType type, int width, int height, TimeScale scale) {
    movie_.checkIsNotSaved();
    return easy::newTrack(movie_, type, width, height, scale, movie_.path());
  }

  // Clips that InsertMovieSegment has brought can lie in tracks of their own.
  TimeValue endOfPictures() const {
    TimeValue end = 0;
    for (std::int32_t i = 1; const Track track = GetMovieIndTrackType(movie_, i, 'vide', matchesMediaType);
         ++i)
      end = std::max(end, GetTrackDuration(track));
    return end;
  }

  // Each needs a moment of its own, also one at the film's end.
  void placeChapters(TimeValue end) {
    const Chapter& last = chapters_.back();
    auto room = end - static_cast<TimeValue>(chapters_.size());
    if (last.start > end + 1 || room < 0)
      throw std::runtime_error("The chapter \u201c" + last.name + "\u201d begins after the end of \u201c" +
                               movie_.path() + "\u201d.");
    TimeValue free = 0;
    for (Chapter& chapter : chapters_) {
      chapter.start = std::clamp(chapter.start, free, room++);
      free = chapter.start + 1;
    }
  }

  void addChapterTrack() {
    if (chapters_.empty() || movie_.isSaved()) return;
    // Made anew when there was no room to save, and hidden when there is none for all of it.
    if (chapterTrack_) DisposeMovieTrack(std::exchange(chapterTrack_, nullptr));
    std::stable_sort(chapters_.begin(), chapters_.end(),
                     [](const Chapter& a, const Chapter& b) { return a.start < b.start; });
    const TimeValue end = GetMovieDuration(movie_);
    placeChapters(end);
    const Track track = chapterTrack_ = newTrack('text', 0, 0, timeScale);
    SetTrackEnabled(track, false);
    const TimeValue first = chapters_.front().start;
    for (std::size_t i = 0; i < chapters_.size(); ++i) {
      // The last one goes on behind the film's end: other programs take the length of all texts for the time of that.
      const TimeValue next = i + 1 < chapters_.size() ? chapters_[i + 1].start : end + first;
      addText(track, {}, chapters_[i].name, next - chapters_[i].start, movie_.path());
    }
    SetTrackOffset(track, first);
    check(DeleteTrackSegment(track, end, first), movie_.path());
    const Track pictures = GetMovieIndTrackType(movie_, 1, 'vide', matchesMediaType);
    check(SetTrackReference(pictures ? pictures : GetMovieIndTrack(movie_, 1), track, 'chap', 1));
  }

  NewMovie movie_;
  const int width_, height_;
  Track pictures_ = nullptr;
  double seconds_ = 0;  // how long its pictures last
  std::vector<Chapter> chapters_;
  Track chapterTrack_ = nullptr;
};

inline void save(NewFilm& film, const std::string& path) { film.save(path); }

}  // namespace easy
