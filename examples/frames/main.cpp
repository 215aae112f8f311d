// Saves every frame of a movie as a picture (PPM) and its sound as a WAVE file:
//
//   frames MOVIE FOLDER
#include <host/mirel/owned.h>
#include <kinemo/easy.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace {

// Takes the place of an older file once it is whole. It does not wait for the disk, as easy::writeWhole does: that takes
// longer than a picture, and a film has thousands.
class NewFile {
 public:
  explicit NewFile(const std::string& path) : path_(path), part_(path + ".part") {
    std::filesystem::remove(part_);  // a link can lead to any file
    // The stream is declared before part_ and so is built first; that is why it is opened here and
    // not in the initializer list.
    stream.open(part_, std::ios::binary);
  }
  // After keep() the part has its final name and there is nothing to remove. After an exception
  // this clears the unfinished file. The error is ignored because a destructor must not throw.
  ~NewFile() {
    std::error_code ignored;
    std::filesystem::remove(part_, ignored);
  }
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  void keep() {
    easy::finish(stream, path_);
    // The part lies in the same folder, so renaming replaces an older file in one step. The stream
    // has to be finished first, or buffered bytes would be missing under the final name.
    std::filesystem::rename(part_, path_);
  }
  std::ofstream stream;

 private:
  const std::string path_, part_;
};

void savePicture(VIPixelBufferRef image, const std::string& path) {
  const std::int32_t width = VIPixelBufferGetWidth(image), height = VIPixelBufferGetHeight(image);
  NewFile file(path);
  file.stream << "P6 " << width << ' ' << height << " 255\n";
  VIPixelBufferLockBaseAddress(image, 0);
  const auto* row = static_cast<const char*>(VIPixelBufferGetBaseAddress(image));
  // Rows may be padded, so the step is the buffer's own and not 4 * width.
  for (std::int32_t y = 0; y < height; ++y, row += VIPixelBufferGetBytesPerRow(image)) {
    // Each pixel is alpha, red, green, blue.
    for (std::int32_t x = 0; x < width; ++x) file.stream.write(row + 4 * x + 1, 3);
  }
  VIPixelBufferUnlockBaseAddress(image, 0);
  file.keep();
}

// The status is what it was before: who opened the film has read what it lacks.
int savePictures(Movie movie, ComponentResult status, KMVisualContext context, const std::string& folder) {
  constexpr OSType pictures = 'eyes';
  int count = 0;
  TimeValue time = 0;
  // The first search may find a picture that begins exactly at time 0. Later ones may not, or they
  // would find the same picture for ever.
  std::int16_t flags = nextTimeMediaSample | nextTimeEdgeOK;
  while (true) {
    // The time is both where the search starts and what it finds; it is negative when no picture
    // follows.
    GetMovieNextInterestingTime(movie, flags, 1, &pictures, time, fixedOne, &time, nullptr);
    if (time < 0 || GetMoviesError() != noErr) return count;
    flags = nextTimeMediaSample;
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    Owned<VIPixelBufferRef> image;
    if (KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()) != noErr || !image) {
      easy::checkIsStillThere(movie, status);
      // The count is not raised, so the numbers of the files have no gaps.
      continue;
    }
    char name[32];
    std::snprintf(name, sizeof name, "/frame%05d.ppm", ++count);
    savePicture(image, folder + name);
    KMVisualContextTask(context);
  }
}

// Writes the lowest byte first, as WAVE files want it: 44100 in 4 bytes becomes 44 AC 00 00.
void put(std::ofstream& file, std::uint32_t value, int bytes) {
  for (; bytes > 0; --bytes, value >>= 8) file.put(static_cast<char>(value));
}

// Samples of 16 bits, as WAVE files have them.
std::uint32_t saveSound(Movie movie, ComponentResult status, const std::string& path) {
  MovieAudioExtraction extraction = nullptr;
  if (MovieAudioExtractionBegin(movie, 0, &extraction) != noErr) return 0;
  AudioStreamBasicDescription format{};
  OSErr error = MovieAudioExtractionGetProperty(extraction, 'xaud', 'asbd', sizeof format, &format, nullptr);
  const std::uint32_t channels = format.channelsPerFrame, frameSize = 2 * channels;
  // Only the form of the samples changes; rate and channels stay those of the film. With two
  // channels a frame has 4 bytes.
  format.formatFlags = audioIsSigned | audioIsPacked;
  format.bitsPerChannel = 16;
  format.framesPerPacket = 1;
  format.bytesPerFrame = format.bytesPerPacket = frameSize;
  if (error == noErr) {
    error = MovieAudioExtractionSetProperty(extraction, 'xaud', 'asbd', sizeof format, &format);
  }
  std::uint32_t total = 0;
  NewFile made(path);
  std::ofstream& file = made.stream;
  if (error == noErr && channels > 0) {
    constexpr std::uint32_t room = 4096, headerSize = 44;
    // The header holds sizes that are known only at the end, so its place is skipped and filled in
    // later.
    file.seekp(headerSize);
    std::vector<char> samples(std::size_t{room} * frameSize);
    while (true) {
      AudioBufferList buffers{1, {{channels, static_cast<std::uint32_t>(samples.size()), samples.data()}}};
      // The call takes the room as a count and answers how many frames came, so both this and the
      // buffers are set anew each time.
      std::uint32_t frames = room;
      error = MovieAudioExtractionFillBuffer(extraction, &frames, &buffers, nullptr);
      if (error != noErr || frames == 0) break;
      file.write(samples.data(), static_cast<std::streamsize>(frames) * frameSize);
      total += frames;
    }
    const auto rate = static_cast<std::uint32_t>(format.sampleRate);
    file.seekp(0);
    file << "RIFF";
    // This size leaves out the first 8 bytes of the file: 1000 frames of 4 bytes give 4036.
    put(file, total * frameSize + headerSize - 8, 4);
    file << "WAVEfmt ";
    put(file, 16, 4);
    put(file, 1, 2);
    put(file, channels, 2);
    put(file, rate, 4);
    // Bytes per second, such as 176400 for 44100 frames of 4 bytes.
    put(file, rate * frameSize, 4);
    put(file, frameSize, 2);
    put(file, 16, 2);
    file << "data";
    put(file, total * frameSize, 4);
  }
  MovieAudioExtractionEnd(extraction);
  // A film that already lacked something when it was opened is not held to this check, and what
  // was read of its sound is kept.
  if (status == noErr && channels > 0) easy::checkWritten(error, movie, path);
  // Without samples the part is dropped, and an older file stays as it is.
  if (total > 0) made.keep();
  return total;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "frames MOVIE FOLDER\n");
    return 2;
  }
  return easy::run([&] {
    const std::string folder = argv[2];
    // Declared before the film, so that it outlives the film that draws into it.
    Owned<KMVisualContext> context;
    easy::check(KMPixelBufferContextCreate(nullptr, nullptr, context.out()));
    const easy::Film movie = easy::open(argv[1]);
    easy::check(SetMovieVisualContext(movie, context), argv[1]);
    constexpr ARGBColor black{0xFFFF, 0, 0, 0};  // around clips that are smaller than the others
    KMSetMovieProperty(movie, 'visu', 'bclr', sizeof black, &black);
    easy::waitFor(movie, argv[1]);
    std::filesystem::create_directories(folder);
    // Taken once before saving, so that both steps compare with the same state.
    const ComponentResult status = GetMovieStatus(movie, nullptr);
    std::printf("%d pictures\n", savePictures(movie, status, context, folder));
    std::printf("%u samples of sound\n", saveSound(movie, status, folder + "/sound.wav"));
  });
}
