// Exports the sound of a movie as a WAVE file of whole numbers.
#include <algorithm>
#include <cmath>
#include <vector>

#include "exporter.h"
#include "kinemo/movie_parts.h"
#include "shared/loudspeakers.h"
#include "shared/storage.h"
#include "wave_settings.h"

namespace {

// The buffer is as large as this many frames, and progress is told once for each filling of it. At
// 4 bytes a frame that makes 65536 bytes.
constexpr std::uint32_t framesAtOnce = 16384;

// The shared functions for properties and progress work on the base, and only the functions here
// know of the settings.
struct WaveExporter : Exporter {
  WaveSettings settings;
};

// Appends a whole number with its lowest byte first, as WAVE wants it, whatever the order of the
// machine. The type of the argument decides how many bytes are written: 22 as 16 bits gives 16 00
// in hexadecimal. So the constants passed here must keep their exact types.
template <typename T>
void append(std::string* bytes, T value) {
  for (std::size_t i = 0; i < sizeof value; ++i) *bytes += static_cast<char>(value >> 8 * i);
}

// Its sizes have 32 bits.
constexpr std::int64_t largestData = UINT32_MAX - 64;

// Builds the content of the "fmt " chunk. One or two channels take the plain form of 2 + 2 + 4 + 4
// + 2 + 2 = 16 bytes. More channels take the extensible form, which adds the 2 bytes of moreSize
// and the 22 that it announces: bits, loudspeakers and the 16 of the identifier, 40 in all.
std::string describe(const AudioStreamBasicDescription& format, std::uint32_t loudspeakers) {
  constexpr std::uint16_t wholeNumbers = 1, extensible = 0xFFFE, moreSize = 22;
  const auto rate = static_cast<std::uint32_t>(std::lround(format.sampleRate));
  const auto bits = static_cast<std::uint16_t>(format.bitsPerChannel);
  const bool isSurround = format.channelsPerFrame > 2;
  std::string description;
  append(&description, isSurround ? extensible : wholeNumbers);
  append(&description, static_cast<std::uint16_t>(format.channelsPerFrame));
  append(&description, rate);
  append(&description, rate * format.bytesPerFrame);
  append(&description, static_cast<std::uint16_t>(format.bytesPerFrame));
  append(&description, bits);
  if (!isSurround) return description;
  append(&description, moreSize);
  append(&description, bits);
  append(&description, loudspeakers);
  // The kind is the beginning of an identifier, whose rest is always this.
  append(&description, wholeNumbers);
  return description + std::string("\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14);
}

// Builds all that comes before the sound. Its length depends on the format but not on dataSize: 44
// bytes for the plain form and 68 for the extensible one. writeSound relies on this when it leaves
// room for the head before it knows the size.
std::string headOf(const AudioStreamBasicDescription& format, std::uint32_t loudspeakers,
                   std::uint32_t dataSize) {
  constexpr std::uint32_t headWithoutFormat = 20;
  const std::string description = describe(format, loudspeakers);
  const auto descriptionSize = static_cast<std::uint32_t>(description.size());
  std::string head = "RIFF";
  // Counts what follows this field: "WAVE", two chunk names and two sizes make 20, then come the
  // description and the sound. An odd amount of sound is followed by one more byte, which counts
  // here but not in the size of the data chunk.
  append(&head, headWithoutFormat + descriptionSize + dataSize + dataSize % 2);
  head += "WAVEfmt ";
  append(&head, descriptionSize);
  head += description + "data";
  append(&head, dataSize);
  return head;
}

// Calls see(track) for each that is heard, until it answers false.
template <typename See>
void forEachSound(Movie movie, Track onlyTrack, See see) {
  // A track that the caller names is visited even when it is disabled, and the answer of `see`
  // doesn't matter then.
  if (onlyTrack) {
    see(onlyTrack);
    return;
  }
  for (std::int32_t i = 1;; ++i) {
    // The index counts only enabled sound tracks from 1, so NULL means that there are no more.
    const Track track = GetMovieIndTrackType(movie, i, 'soun', matchesMediaType | onlyEnabledTracks);
    if (!track || !see(track)) return;
  }
}

// Sound without its decoder would become silence, and nobody would notice before the film is gone. Where the
// data ends too early, what is there can still be written.
OSErr findMissingDecoder(Movie movie, Track onlyTrack) {
  OSErr error = noErr;
  forEachSound(movie, onlyTrack, [&](Track track) {
    error = static_cast<OSErr>(GetTrackStatus(track));
    if (error == eofErr) error = noErr;
    return error == noErr;
  });
  return error;
}

// How many channels the track has that is heard with most.
OSErr findMostChannels(Movie movie, Track onlyTrack, std::uint32_t* most) {
  OSErr error = noErr;
  forEachSound(movie, onlyTrack, [&](Track track) {
    const Media media = GetTrackMedia(track);
    // One track can change its format on the way and then has several descriptions, numbered from
    // 1. All of them count towards the maximum.
    for (std::int32_t i = GetMediaSampleDescriptionCount(media); i > 0; --i) {
      const OwnedHandle description(NewHandle(0));
      AudioStreamBasicDescription format{};
      const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
      error = of ? GetMediaSampleDescription(media, i, of) : OSErr{memFullErr};
      if (error == noErr) {
        error = KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(Handle{description}),
                                              'sdes', 'asbd', sizeof format, &format, nullptr);
      }
      // Only a lack of memory ends the search. A description that can't be read leaves `format` at
      // zero and so doesn't change the maximum.
      if (error == memFullErr) return false;
      *most = std::max(*most, format.channelsPerFrame);
    }
    return true;
  });
  return error == memFullErr ? error : OSErr{noErr};
}

class Extraction {
 public:
  // The extraction ends first, because it may be reading from the copy that is disposed of next.
  ~Extraction() {
    MovieAudioExtractionEnd(extraction_);
    if (part_) DisposeMovie(part_);
  }

  // Prepares the extraction in a fixed order: choose the movie, check its tracks, begin, then set
  // the format and last the time. `settings` is a copy, so changing it here leaves the exporter's
  // own settings alone. After success, `format` and `loudspeakers` describe the frames that fill()
  // delivers, and the head is written from them.
  OSErr begin(Movie movie, Track onlyTrack, TimeValue start, WaveSettings settings) {
    // Only what is on can be extracted, and the movie goes on as it is.
    if (onlyTrack && !GetTrackEnabled(onlyTrack)) {
      // The copy covers the whole duration and not just the wanted part, so that `start` still
      // means the same place in it. It has only this track, which therefore need not be named any
      // more.
      const OSErr error = KMCopyMoviePart(movie, onlyTrack, 0, GetMovieDuration(movie), &part_);
      if (error != noErr) return error;
      movie = part_;
      onlyTrack = nullptr;
    }
    std::uint32_t most = 0;
    OSErr error = findMostChannels(movie, onlyTrack, &most);
    // 0 channels means that the user leaves the number open. Where no track has more than one
    // channel, one is enough.
    if (settings.channels == 0 && most == 1) settings.channels = 1;
    if (error == noErr) error = findMissingDecoder(movie, onlyTrack);
    if (error == noErr) error = MovieAudioExtractionBegin(movie, 0, &extraction_);
    if (error == noErr && onlyTrack) error = set('xmov', '1trk', onlyTrack);
    if (error == noErr)
      error = MovieAudioExtractionGetProperty(extraction_, 'xaud', 'asbd', sizeof format, &format, nullptr);
    // Without a track that is enabled there is nothing to hear.
    if (error == noErr && format.channelsPerFrame == 0) error = noTrackAtIndex;
    if (error != noErr) return error;
    // A rate or a number of channels that is 0 in the settings keeps what the extraction proposes.
    if (settings.rate) format.sampleRate = settings.rate;
    if (settings.channels) format.channelsPerFrame = settings.channels;
    format.format = 'lpcm';
    format.formatFlags = audioIsSigned | audioIsPacked;
    format.bitsPerChannel = settings.bits;
    // One frame has a sample for each channel: 16 bits and 2 channels make 2 * 2 = 4 bytes. The
    // head, the buffer and all places in the file are reckoned from this.
    format.bytesPerFrame = format.bytesPerPacket = settings.bits / 8u * format.channelsPerFrame;
    format.framesPerPacket = 1;
    if (settings.channels) {
      error = set('xaud', 'clay', usualLayout(settings.channels));
    } else if (format.channelsPerFrame > 2) {
      loudspeakers = findLoudspeakers();
      if (loudspeakers) error = set('xaud', 'clay', AudioChannelLayout{audioLayoutByBitmap, loudspeakers, 0});
    }
    if (error == noErr) error = set('xaud', 'asbd', format);
    const TimeRecord time{start, GetMovieTimeScale(movie), nullptr};
    return error == noErr ? set('xmov', 'time', time) : error;
  }

  // On entry `*frames` says how many frames fit into `bytes`, on return how many there are, which
  // can be fewer.
  OSErr fill(std::uint32_t* frames, void* bytes) {
    AudioBufferList buffers{1, {{format.channelsPerFrame, *frames * format.bytesPerFrame, bytes}}};
    return MovieAudioExtractionFillBuffer(extraction_, frames, &buffers, nullptr);
  }

  AudioStreamBasicDescription format{};
  std::uint32_t loudspeakers = 0;  // the channels come in the order of these bits; 0: in that of the movie

 private:
  // Those that the movie names, or the usual ones when a WAVE file has no bits for them.
  std::uint32_t findLoudspeakers() const {
    const std::uint32_t channels = format.channelsPerFrame, usual = usualLayout(channels).bitmap;
    std::vector<std::uint8_t> bytes(audioChannelLayoutSize(channels));
    if (MovieAudioExtractionGetProperty(extraction_, 'xaud', 'clay', static_cast<std::uint32_t>(bytes.size()),
                                        bytes.data(), nullptr) != noErr)
      return usual;
    const std::uint32_t named = loudspeakersOf(*reinterpret_cast<const AudioChannelLayout*>(bytes.data()));
    return named ? named : usual;
  }

  template <typename Value>
  OSErr set(OSType propertyClass, OSType property, const Value& value) {
    return MovieAudioExtractionSetProperty(extraction_, propertyClass, property, sizeof value, &value);
  }
  MovieAudioExtraction extraction_ = nullptr;
  Movie part_ = nullptr;  // instead of the movie
};

OSErr putBytes(ComponentInstance output, std::int64_t place, const void* bytes, std::size_t size) {
  return static_cast<OSErr>(DataHWrite64(output, bytes, &place, static_cast<Size>(size), nullptr, 0));
}

// Writes the sound behind a gap as long as the head, and the head last, when the real size is
// known. The extraction may end before frameCount, and the head then tells of the frames that
// came. An error, also one from the progress procedure, stops the writing and leaves the head out.
OSErr writeSound(const WaveExporter& exporter, Extraction& sound, Movie movie, std::int64_t frameCount,
                 ComponentInstance output) {
  const std::uint32_t frameSize = sound.format.bytesPerFrame;
  const auto headSize = static_cast<std::int64_t>(headOf(sound.format, sound.loudspeakers, 0).size());
  std::vector<char> buffer(framesAtOnce * frameSize);
  std::int64_t done = 0;
  OSErr error = noErr;
  while (error == noErr && done < frameCount) {
    auto frames = static_cast<std::uint32_t>(std::min<std::int64_t>(frameCount - done, framesAtOnce));
    error = sound.fill(&frames, buffer.data());
    // No frames without an error means that the sound has ended. Without this the loop would never
    // reach frameCount.
    if (error != noErr || frames == 0) break;
    error = putBytes(output, headSize + done * frameSize, buffer.data(), std::size_t{frames} * frameSize);
    done += frames;
    if (error == noErr && exporter.progress) {
      // The part done as a fixed-point number, where 0x10000 is all: 16384 of 65536 frames give
      // 0x4000, a quarter. `done` has 64 bits, so the product doesn't overflow.
      const auto part = static_cast<Fixed>(done * 0x10000 / frameCount);
      error = exporter.progress(movie, progressUpdate, progressExport, part, exporter.progressRefCon);
    }
  }
  // A file of nothing would take the place of what the user had there.
  if (error == noErr && done == 0) error = noSuchSample;
  const auto dataSize = static_cast<std::uint32_t>(done * frameSize);
  // Chunks have an even length in the file. With 9 bytes of sound a tenth is added, while the data
  // chunk still says 9.
  if (error == noErr && dataSize % 2) error = putBytes(output, headSize + dataSize, "", 1);
  const std::string head = headOf(sound.format, sound.loudspeakers, dataSize);
  return error == noErr ? putBytes(output, 0, head.data(), head.size()) : error;
}

// Whatever can fail without touching the destination comes first: looking for sound, checking the
// place, preparing the extraction and reckoning the size. Only then is the destination opened for
// writing.
OSErr exportWave(WaveExporter* exporter, Handle dataRef, OSType type, Movie movie, Track onlyTrack,
                 TimeValue start, TimeValue duration) {
  const Kept<WaveExporter> held(exporter);
  if (!hasMediaType(movie, onlyTrack, 'soun')) return noTrackAtIndex;
  Extraction sound;
  OSErr error = checkPlace(dataRef, type);
  if (error == noErr) error = sound.begin(movie, onlyTrack, start, exporter->settings);
  if (error != noErr) return error;
  const double seconds = static_cast<double>(duration) / GetMovieTimeScale(movie);
  // The duration is in units of the movie's time scale: 1200 units at 600 a second are 2 seconds,
  // or 88200 frames at 44100 a second.
  const std::int64_t frames = std::llround(seconds * sound.format.sampleRate);
  // Dividing the limit instead of multiplying the frames avoids an overflow. The 64 bytes that
  // largestData leaves free are enough for the 20 + 40 bytes of the longest head that count in its
  // size field, and the even-length byte.
  if (frames > largestData / sound.format.bytesPerFrame) return needs64BitPlace;

  OwnedInstance output;
  error = OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanWrite, output.out());
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(output));
  if (error != noErr) return error;
  const auto tell = [&](ProgressMessage message) {
    return exporter->progress
               ? exporter->progress(movie, message, progressExport, 0, exporter->progressRefCon)
               : OSErr{noErr};
  };
  error = tell(progressOpen);
  if (error == noErr) error = writeSound(*exporter, sound, movie, frames, output);
  // Told after a failure too, so that whoever was told of the opening can finish. The answer no
  // longer matters, and the destination is closed in any case. An earlier error takes precedence
  // over one from closing.
  tell(progressClose);
  const auto closed = static_cast<OSErr>(DataHCloseForWrite(output));
  return error == noErr ? closed : error;
}

OSErr exportToHandle(WaveExporter* exporter, Handle data, Movie movie, Track onlyTrack, TimeValue start,
                     TimeValue duration) {
  // A data reference to memory is a handle whose content is the other handle itself. The caller's
  // handle is emptied only once this reference exists, so that nothing of a longer earlier content
  // remains behind the sound.
  OwnedHandle reference;
  const OSErr error = PtrToHand(&data, reference.out(), sizeof data);
  if (error == noErr) SetHandleSize(data, 0);
  return error == noErr ? exportWave(exporter, reference, 'hndl', movie, onlyTrack, start, duration) : error;
}

OSErr validateWave(WaveExporter*, Movie movie, Track onlyTrack, std::uint8_t* isValid) {
  if (!isValid) return paramErr;
  *isValid = movie && hasMediaType(movie, onlyTrack, 'soun');
  return noErr;
}
OSErr getWaveExtension(WaveExporter*, OSType* extension) {
  if (!extension) return paramErr;
  *extension = 'wav ';
  return noErr;
}
// Cancelling is not an error to the caller: it is reported through isCancelled, and the result is
// noErr.
OSErr askUser(WaveExporter* exporter, Word, Word, Word, Word, bool* isCancelled) {
  const OSErr error = askForWaveSettings(&exporter->settings);
  if (isCancelled) *isCancelled = error == userCanceledErr;
  return error == userCanceledErr ? OSErr{noErr} : error;
}
OSErr getWaveSettings(WaveExporter* exporter, KMAtomContainer* settings) {
  return settings ? storeWaveSettings(exporter->settings, settings) : paramErr;
}
OSErr setWaveSettings(WaveExporter* exporter, KMAtomContainer settings) {
  return settings ? readWaveSettings(settings, &exporter->settings) : paramErr;
}

// The record is a WaveExporter from opening to closing, and setExporterProperty and
// setExporterProgress see it as an Exporter.
constexpr ComponentOperation waveCalls[] = {
    {openComponentSelector, receiveCall<makeKeptStorage<WaveExporter>>},
    {closeComponentSelector, receiveCall<letGoOfStorage<WaveExporter>>},
    {KMSetComponentPropertySelector, receiveCall<setExporterProperty>},
    {MovieExportSetProgressProcSelector, receiveCall<setExporterProgress>},
    {MovieExportToDataRefSelector, receiveCall<exportWave>},
    {MovieExportToHandleSelector, receiveCall<exportToHandle>},
    {MovieExportValidateSelector, receiveCall<validateWave>},
    {MovieExportDoUserDialogSelector, receiveCall<askUser>},
    {MovieExportGetFileNameExtensionSelector, receiveCall<getWaveExtension>},
    {MovieExportGetSettingsAsAtomContainerSelector, receiveCall<getWaveSettings>},
    {MovieExportSetSettingsFromAtomContainerSelector, receiveCall<setWaveSettings>},
};

}  // namespace

ComponentRegistration waveExporter() {
  return {
      {'spit', 'WAVE', 'soun', exportsToHandles | exportsMovies | exporterHasDialog | componentIsThreadSafe},
      1,
      "Wave",
      waveCalls,
      wavePresets()};
}
