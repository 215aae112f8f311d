// An exporter that makes one film for everybody of whatever a movie plays: an MP4 file with one track of pictures and one
// of sound.
//
// As a shared object in ~/.local/lib/halden/Components it serves every program of this user. film.cpp beside this
// file exports a film with it.
#include <algorithm>
#include <optional>

#include "about_film.h"
#include "mp4_file.h"

namespace {

// All sound of a film, for two loudspeakers.
class Sound {
 public:
  explicit Sound(Movie film) {
    easy::check(MovieAudioExtractionBegin(film, 0, &extraction_));
    AudioStreamBasicDescription format{};
    easy::check(
        MovieAudioExtractionGetProperty(extraction_, 'xaud', 'asbd', sizeof format, &format, nullptr));
    if (format.channelsPerFrame == 0) return;
    constexpr int ofSongs = 44100, ofFilms = 48000;
    rate = format.sampleRate == ofSongs ? ofSongs : ofFilms;
    constexpr std::uint32_t sampleSize = sizeof(float), size = 2 * sampleSize;
    format = {double(rate),   'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, size, 1, size, 2,
              8 * sampleSize, 0};
    easy::check(MovieAudioExtractionSetProperty(extraction_, 'xaud', 'asbd', sizeof format, &format));
  }
  ~Sound() { MovieAudioExtractionEnd(extraction_); }
  Sound(const Sound&) = delete;
  Sound& operator=(const Sound&) = delete;

  // Writes what is heard until then.
  void writeUntil(double seconds, MP4File& file) {
    while (rate > 0 && static_cast<double>(done_) < seconds * rate) {
      float samples[2 * MP4File::samplesAtOnce];
      AudioBufferList buffers{1, {{2, sizeof samples, samples}}};
      std::uint32_t count = MP4File::samplesAtOnce;
      easy::check(MovieAudioExtractionFillBuffer(extraction_, &count, &buffers, nullptr));
      if (count == 0) return;
      file.write(samples, static_cast<int>(count));
      done_ += count;
    }
  }

  int rate = 0;  // 0: the film is silent

 private:
  MovieAudioExtraction extraction_ = nullptr;
  std::int64_t done_ = 0;
};

void writeFilm(Movie film, Output& output, const Progress& progress) {
  // Counts so that pictures of all usual rates last for whole units. A film that is too long for that keeps its own.
  SetMovieTimeScale(film, 120000);
  const TimeScale scale = GetMovieTimeScale(film);
  const TimeValue duration = GetMovieDuration(film);
  constexpr int longestSide = 1920;
  std::optional<Pictures> pictures;
  if (GetMovieIndTrackType(film, 1, 'eyes', matchesMediaCharacteristic | onlyEnabledTracks))
    pictures.emplace(film, longestSide);
  Sound sound(film);
  if (!pictures && sound.rate == 0) throw easy::Error(noMovieFound, "");

  MP4File file(output);
  if (pictures) file.addPictures(*pictures, scale, duration);
  if (sound.rate > 0) file.addSound(sound.rate);
  tellAbout(film, file);
  file.begin();
  for (TimeValue time = 0; time < duration;) {
    // Players that jump into a picture show the next one, so none is long.
    TimeValue next = std::min(duration - time, scale / 2) + time;
    if (pictures) {
      next = std::min(next, pictures->draw(time));
      file.write(*pictures, time);
    }
    time = next;
    sound.writeUntil(static_cast<double>(time) / scale, file);
    progress.update(time, duration);
  }
  file.finish();
}

// The subtype is the type of the files. With a manufacturer of 0 it takes films with any media.
const ComponentRegistration exporter{{'spit', 'mpg4', 0, exportsMovies | componentIsThreadSafe, 0},
                                     1,
                                     "MP4",
                                     exporterOperations<writeFilm>,
                                     {}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  av_log_set_level(AV_LOG_QUIET);
  *count = 1;
  return &exporter;
}
