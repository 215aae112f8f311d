// Compresses the pictures of a movie into a new one that needs no more than so many bytes for each second:
//
//   compress MOVIE NEW_MOVIE BYTES_PER_SECOND
//
// The compressor goes over the film three times, and some frames build on later ones.
#include <host/mirel/owned.h>
#include <kinemo/easy.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

constexpr Fixed one = fixedOne;

// The movie that is read. It shows its pictures in a visual context, from where we take them.
class Source {
 public:
  explicit Source(const std::string& path) : movie_(easy::open(path)) {
    easy::check(KMPixelBufferContextCreate(nullptr, nullptr, context_.out()));
    easy::check(SetMovieVisualContext(movie_, context_), path);
    easy::waitFor(movie_, path);
    status_ = GetMovieStatus(movie_, nullptr);
  }

  TimeScale scale() const { return GetMovieTimeScale(movie_); }

  struct Stretch {
    TimeValue start, end;
  };
  // Where it shows pictures, and nothing lies between them.
  std::vector<Stretch> stretches() const {
    std::vector<Stretch> all;
    forEachTime(nextTimeTrackEdit, [&](TimeValue time, TimeValue duration) {
      if (duration <= 0 || !showsPicturesAt(time)) return OSErr{noErr};
      if (all.empty() || time > all.back().end) all.push_back({time, time});
      all.back().end = std::max(all.back().end, time + duration);
      return OSErr{noErr};
    });
    return all;
  }

  // Calls the procedure for each picture with its time and duration, until it answers an error.
  OSErr forEachPicture(const std::function<OSErr(VIPixelBufferRef, TimeValue, TimeValue)>& procedure) {
    Owned<VIPixelBufferRef> picture;
    return forEachTime(nextTimeMediaSample, [&](TimeValue time, TimeValue duration) {
      SetMovieTimeValue(movie_, time);
      MoviesTask(movie_, 0);
      Owned<VIPixelBufferRef> next;
      // Without a new picture the last one is still to be seen.
      if (KMVisualContextCopyImageForTime(context_, nullptr, nullptr, next.out()) == noErr && next) {
        picture = std::move(next);
      } else {
        easy::checkIsStillThere(movie_, status_);
      }
      KMVisualContextTask(context_);
      return picture ? procedure(picture, time, duration) : OSErr{noErr};
    });
  }

 private:
  static constexpr OSType pictures = 'eyes';

  bool showsPicturesAt(TimeValue time) const {
    for (std::int32_t i = 1;; ++i) {
      const Track track =
          GetMovieIndTrackType(movie_, i, pictures, matchesMediaCharacteristic | onlyEnabledTracks);
      if (!track || TrackTimeToMediaTime(time, track) >= 0) return track != nullptr;
    }
  }

  OSErr forEachTime(std::int16_t what, const std::function<OSErr(TimeValue, TimeValue)>& procedure) const {
    TimeValue time = 0, duration = 0;
    for (std::int16_t edge = nextTimeEdgeOK;; edge = 0) {
      const auto flags = static_cast<std::int16_t>(what | edge);
      GetMovieNextInterestingTime(movie_, flags, 1, &pictures, time, one, &time, &duration);
      if (time < 0 || GetMoviesError() != noErr) return noErr;
      if (const OSErr error = procedure(time, duration)) return error;
    }
  }

  Owned<KMVisualContext> context_;
  easy::Film movie_;
  ComponentResult status_ = noErr;
};

// The movie that is written: one track, with the frames as they come out of the compressor.
class Target {
 public:
  Target(const std::string& path, TimeScale scale) : movie_(path) { SetMovieTimeScale(movie_, scale); }

  OSErr begin(std::int32_t width, std::int32_t height) {
    track_ = NewMovieTrack(movie_, width * one, height * one, 0);
    media_ = NewTrackMedia(track_, 'vide', GetMovieTimeScale(movie_), nullptr, 0);
    return media_ ? BeginMediaEdits(media_) : GetMoviesError();
  }
  OSErr add(ICMEncodedFrame frame) {
    bytes_ += ICMEncodedFrameGetDataSize(frame);
    ++frames_;
    return AddMediaSampleFromEncodedFrame(media_, frame, nullptr);
  }
  // In the media each frame lasts until the next one. The track leaves out what nobody is to see.
  OSErr end(const std::vector<Source::Stretch>& stretches) {
    OSErr error = EndMediaEdits(media_);
    const auto first = static_cast<TimeValue>(GetMediaDisplayStartTime(media_));
    const auto end = static_cast<TimeValue>(first + GetMediaDisplayDuration(media_));
    for (const auto& each : stretches) {
      const TimeValue start = first + each.start - stretches.front().start;
      const TimeValue duration = std::min(each.end - each.start, end - start);
      if (error == noErr) error = InsertMediaIntoTrack(track_, each.start, start, duration, one);
    }
    if (error == noErr) movie_.save();
    return error;
  }
  void describe() const {
    const double seconds = easy::secondsOf(movie_);
    std::printf("%d frames, %.1f seconds, %.0f bytes a second\n", frames_, seconds, bytes_ / seconds);
  }

 private:
  easy::NewMovie movie_;
  Track track_ = nullptr;
  Media media_ = nullptr;
  int frames_ = 0;
  double bytes_ = 0;
};

class Compression {
 public:
  explicit Compression(Target& target) : target_(target) {}

  OSErr begin(std::int32_t width, std::int32_t height, TimeScale scale, std::int32_t bytesPerSecond) {
    Owned<ICMCompressionSessionOptionsRef> options;
    OSErr error = ICMCompressionSessionOptionsCreate(nullptr, options.out());
    if (error == noErr) {
      error = ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage_.out());
    }
    const auto set = [&](OSType property, auto value) {
      if (error != noErr) return;
      error = ICMCompressionSessionOptionsSetProperty(options, 'icso', property, sizeof value, &value);
    };
    set('imps', storage_.get());       // the compressor's notes between the passes
    set('p ok', true);                 // frames may build on others,
    set('b ok', true);                 // also on later ones
    set('kyfr', std::int32_t{60});     // at least every 60th stands for itself
    set('qual', std::uint32_t{1024});  // as good as the rate allows
    set('aver', bytesPerSecond);
    if (error != noErr) return error;
    const ICMEncodedFrameOutputRecord output{
        [](Word target, ICMCompressionSessionRef, OSErr, ICMEncodedFrame frame, void*) {
          return target.to<Target*>()->add(frame);
        },
        &target_, nullptr};
    return ICMCompressionSessionCreate(nullptr, width, height, 'kfrm', scale, options, nullptr, &output,
                                       session_.out());
  }

  OSErr run(Source& source) {
    std::uint32_t mode = passEmitsFrames;
    ICMCompressionSessionSupportsMultiPassEncoding(session_, 0, &mode);
    for (int pass = 1;; ++pass) {
      const bool isLast = mode & passEmitsFrames;
      std::printf("pass %d\n", pass);
      if (const OSErr error = runPass(source, mode)) return error;
      if (isLast) return noErr;
      for (bool isDone = false; !isDone;) {
        if (const OSErr error = ICMCompressionSessionProcessBetweenPasses(session_, 0, &isDone, &mode)) {
          return error;
        }
      }
    }
  }

 private:
  OSErr runPass(Source& source, std::uint32_t mode) {
    OSErr error = ICMCompressionSessionBeginPass(session_, mode, 0);
    if (error != noErr) return error;
    error = source.forEachPicture([&](VIPixelBufferRef picture, TimeValue time, TimeValue duration) {
      return ICMCompressionSessionEncodeFrame(session_, picture, time, duration,
                                              displayTimeIsValid | displayDurationIsValid, nullptr, nullptr,
                                              nullptr);
    });
    if (error == noErr) error = ICMCompressionSessionCompleteFrames(session_, true, 0, 0);
    return error == noErr ? ICMCompressionSessionEndPass(session_) : error;
  }

  Target& target_;
  Owned<ICMMultiPassStorageRef> storage_;
  Owned<ICMCompressionSessionRef> session_;
};

OSErr compress(const std::string& from, const std::string& to, std::int32_t bytesPerSecond) {
  Source source(from);
  std::int32_t width = 0, height = 0;
  constexpr OSErr isEnough = 1;
  source.forEachPicture([&](VIPixelBufferRef picture, TimeValue, TimeValue) {
    width = VIPixelBufferGetWidth(picture);
    height = VIPixelBufferGetHeight(picture);
    return isEnough;
  });
  if (width == 0) throw std::runtime_error("There are no pictures in \u201c" + from + "\u201d.");
  Target target(to, source.scale());
  OSErr error = target.begin(width, height);
  Compression compression(target);
  if (error == noErr) error = compression.begin(width, height, source.scale(), bytesPerSecond);
  if (error == noErr) error = compression.run(source);
  if (error == noErr) error = target.end(source.stretches());
  if (error == noErr) target.describe();
  return error;
}

}  // namespace

int main(int argc, char** argv) {
  int bytesPerSecond = 0;
  char more = 0;  // as in "20k"
  if (argc != 4 || std::sscanf(argv[3], "%d%c", &bytesPerSecond, &more) != 1 || bytesPerSecond <= 0) {
    std::fprintf(stderr, "compress MOVIE NEW_MOVIE BYTES_PER_SECOND\n");
    return 2;
  }
  return easy::run([&] { easy::check(compress(argv[1], argv[2], bytesPerSecond), argv[2]); });
}
