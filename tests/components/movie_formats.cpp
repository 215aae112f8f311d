// The exporters and importers that everybody has.
#include <malloc.h>

#include <algorithm>
#include <fstream>

#include "host/mirel/mirel.h"
#include "host/testing/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/media_handlers.h"
#include "kinemo/movie_creation.h"
#include "kinemo/text_descriptions.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/sound_movie.h"

namespace {

// Drives the exporters and importers for WAVE sound and text through the movie calls and compares
// files, handles and samples with what went in. The fixture enters the movie library before each
// test and leaves it afterwards, so what a test opens has to be closed within its body. Sound is
// checked by way of soundOf, which plays a movie into 16-bit samples, or by the size and bytes of
// the written file. Files are named through the helpers refOf, specOf, pathOf, read and write, and
// later steps of a test often rely on a file that an earlier one left.
struct MovieFormats : testing::Test {
  MovieFormats() { EnterMovies(); }
  ~MovieFormats() override { ExitMovies(); }
};

// The length is given because the text holds zero bytes, at the first of which a string would
// otherwise end. 12 bytes of file header, 24 of format and 12 of data make 48. The sound is a
// single stereo frame: "ab" on the left, "cd" on the right.
const std::string shortWave(
    "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\2\0\x44\xAC\0\0\x10\xB1\2\0\4\0\x10\0data\4\0\0\0abcd", 48);

// The sound from the beginning on, as 16-bit numbers of this machine.
std::vector<std::int16_t> soundOf(Movie movie, std::uint32_t channels, std::uint32_t count) {
  // Interleaved, so the sample of a channel c in frame f lies at f * channels + c. The tests below
  // count with this.
  std::vector<std::int16_t> samples(std::size_t{channels} * count);
  MovieAudioExtraction extraction = nullptr;
  EXPECT_EQ(MovieAudioExtractionBegin(movie, 0, &extraction), noErr);
  AudioStreamBasicDescription format{};
  // The format is read first and then changed in place, so that whatever is not set below, such as
  // the sample rate, stays as the extraction proposed it.
  MovieAudioExtractionGetProperty(extraction, 'xaud', 'asbd', sizeof format, &format, nullptr);
  format.formatFlags = audioIsSigned | audioIsPacked | audioIsNativeEndian;
  format.bitsPerChannel = 16;
  // Packed frames of 16 bits: six channels take 12 bytes. These sizes have to agree with
  // bitsPerChannel and the channel count, which is why the count is checked before the format is
  // set.
  format.bytesPerFrame = format.bytesPerPacket = 2 * channels;
  EXPECT_EQ(format.channelsPerFrame, channels);
  EXPECT_EQ(MovieAudioExtractionSetProperty(extraction, 'xaud', 'asbd', sizeof format, &format), noErr);
  // One buffer for all channels, with its size in bytes and not in samples. It points straight
  // into the vector, which must not grow before the extraction has ended.
  AudioBufferList buffers{1, {{channels, static_cast<std::uint32_t>(2 * samples.size()), samples.data()}}};
  // On the way in count is the number of frames wanted, on the way out the number delivered. The
  // next check therefore fails for a movie that is shorter than what was asked for.
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &count, &buffers, nullptr), noErr);
  EXPECT_EQ(count, samples.size() / channels);
  MovieAudioExtractionEnd(extraction);
  return samples;
}

}  // namespace

TEST_F(MovieFormats, SoundComesBackFromAWaveFile) {
  const Movie movie = NewMovie(0);
  // Half a second at 44100 Hz, and more than the 20000 frames that are compared below.
  constexpr std::uint32_t frames = 22050;
  const Track track = addSoundTrack(movie, 44100, 2, frames, tone(441, 44100));
  ASSERT_EQ(ConvertMovieToDataRef(movie, nullptr, refOf("out.wav"), 'alis', 'WAVE', 0, conversionReplacesFile,
                                  nullptr),
            noErr);
  EXPECT_EQ(typeOf("out.wav"), OSType{'WAVE'});
  const MovieIn back("out.wav");
  ASSERT_TRUE(back.movie);
  // Track indices begin at 1. The duration equals the number of frames only if the media counts
  // time in sound frames.
  EXPECT_EQ(GetMediaDuration(GetTrackMedia(GetMovieIndTrack(back.movie, 1))), TimeValue{frames});
  const std::vector<std::int16_t> samples = soundOf(back.movie, 2, 20000);
  EXPECT_EQ(samples, soundOf(movie, 2, 20000));
  // Two silent movies would be equal as well, so the sound must also have a loud moment.
  EXPECT_GT(*std::max_element(samples.begin(), samples.end()), 15000);

  // Without conversionReplacesFile an existing file is an error, whether an exporter writes the
  // new one or it would become a movie. The size afterwards is still 44 + 22050 * 4 = 88244 bytes.
  for (const OSType type : {'WAVE', 'MooV'})
    EXPECT_EQ(ConvertMovieToDataRef(movie, nullptr, refOf("out.wav"), 'alis', type, 0, 0, nullptr), dupFNErr);
  EXPECT_EQ(std::filesystem::file_size(pathOf("out.wav")), 44u + frames * 4) << "nobody wanted it replaced";

  // A part of one track, in memory.
  const OwnedHandle data(NewHandle(0));
  // The start and duration are in movie time: a tenth of a second is 4410 frames, so 17640 bytes
  // follow the 44 of the header. The result is asked from GetMoviesError.
  PutMovieIntoTypedHandle(movie, track, 'WAVE', data, 0, GetMovieTimeScale(movie) / 10, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(GetHandleSize(data), 44 + 4410 * 4);

  // A movie without tracks has nothing to export, and both ways of converting have to say so with
  // the same error.
  const Movie silent = NewMovie(0);
  FSSpec file = specOf("silent.wav");
  ConvertMovieToFile(silent, nullptr, &file, 'WAVE', 0, 0, nullptr, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), noTrackAtIndex);
  EXPECT_EQ(ConvertMovieToDataRef(silent, nullptr, refOf("silent.wav"), 'alis', 'WAVE', 0, 0, nullptr),
            noTrackAtIndex);
  DisposeMovie(silent);

  // Each save below may replace the file and has to fail. Comparing with these bytes at the end
  // shows that a failed export leaves the old file whole.
  const std::string before = read("out.wav");
  const auto save = [&] {
    return ConvertMovieToDataRef(movie, nullptr, refOf("out.wav"), 'alis', 'WAVE', 0, conversionReplacesFile,
                                 nullptr);
  };
  SetTrackEnabled(track, false);
  EXPECT_EQ(save(), noTrackAtIndex) << "there is nothing to hear";
  SetTrackEnabled(track, true);
  constexpr int hours = 10;
  // Ten hours of nothing come before the tone: 36000 s * 44100 * 4 bytes are about 6.35 billion,
  // more than the 4294967295 that a 32-bit size can tell.
  InsertEmptyMovieSegment(movie, 0, hours * 3600 * GetMovieTimeScale(movie));
  EXPECT_EQ(save(), needs64BitPlace) << "such files have up to 4 GB";
  // The empty time goes together with the tone, so the movie has a track but no duration.
  DeleteMovieSegment(movie, 0, GetMovieDuration(movie));
  EXPECT_NE(save(), noErr) << "nor any more";
  EXPECT_EQ(read("out.wav"), before);
  DisposeMovie(movie);
}

TEST_F(MovieFormats, AnExportEndsWhenItsExporterIsClosedMeanwhile) {
  // With this glibc fills memory with a pattern when it is allocated and when it is freed. An
  // exporter that still reads its own storage after being closed then finds rubbish instead of its
  // old values. The setting holds for the rest of the process.
  mallopt(M_PERTURB, 0x55);
  const Movie movie = NewMovie(0);
  addSoundTrack(movie, 44100, 2, 100000, tone(441, 44100));
  ComponentInstance exporter = OpenDefaultComponent('spit', 'WAVE');
  // Closes the exporter in the midst of its own call, at the first update. Other messages pass
  // with noErr, so the export gets as far as its real work. The last argument is the address of
  // the variable below, given along with the procedure.
  const auto close = [](Movie, std::int16_t message, std::int16_t, Fixed, Word open) -> OSErr {
    if (message != progressUpdate) return noErr;
    CloseComponent(*open.to<ComponentInstance*>());
    return userCanceledErr;
  };
  // The plus turns the lambda into a plain function pointer, which is possible because it captures
  // nothing.
  MovieExportSetProgressProc(exporter, +close, &exporter);
  const OwnedHandle data(NewHandle(0));
  EXPECT_EQ(MovieExportToHandle(exporter, Handle{data}, movie, nullptr, 0, GetMovieDuration(movie)),
            userCanceledErr);
  // The callback has closed it already, so the test must not close it again. That is why it is
  // held as a bare instance and not as an OwnedInstance.
  EXPECT_FALSE(isOpenInstance(exporter));
  DisposeMovie(movie);
}

// Some only know the calls with 32 bits, and say in which order the kinds of types count.
TEST_F(MovieFormats, SoundIsReadThroughOlderDataHandlers) {
  // The handlers are constexpr and capture nothing, so that they can be template arguments of
  // receiveCall. This one offers reading alone.
  constexpr auto canUse = [](Word, Word, std::uint32_t* abilities) -> ComponentResult {
    return *abilities = dataRefCanRead, noErr;
  };
  constexpr auto accept = [](Word, Word) -> ComponentResult { return noErr; };
  constexpr auto open = [](Word) -> ComponentResult { return noErr; };
  constexpr auto getSize = [](Word, std::uint32_t* size) -> ComponentResult {
    return *size = static_cast<std::uint32_t>(shortWave.size()), noErr;
  };
  // Offsets and counts have 32 bits here. A request beyond the 48 bytes is refused as a whole and
  // not answered in part. Note that copy takes the count before the position.
  constexpr auto read = [](Word, char* to, std::uint32_t from, std::uint32_t count, Word, Word,
                           Word) -> ComponentResult {
    if (from + count > shortWave.size()) return eofErr;
    return shortWave.copy(to, count, from), noErr;
  };
  constexpr auto getType = [](Word, OSType* type) -> ComponentResult { return *type = 'WAVE', noErr; };
  // Names the file type as the only kind that counts, so the 'WAVE' from getType has to lead to
  // the importer. The handle is made here for the caller.
  constexpr auto getOrder = [](Word, Handle* order) -> ComponentResult {
    constexpr OSType onlyFileType = 'ftyp';
    return PtrToHand(&onlyFileType, order, sizeof onlyFileType);
  };
  const ComponentOperation operations[] = {{DataHCanUseDataRefSelector, receiveCall<canUse>},
                                           {DataHSetDataRefSelector, receiveCall<accept>},
                                           {DataHOpenForReadSelector, receiveCall<open>},
                                           {DataHGetFileSizeSelector, receiveCall<getSize>},
                                           {DataHScheduleDataSelector, receiveCall<read>},
                                           {DataHGetHaldenOSFileTypeSelector, receiveCall<getType>},
                                           {DataHGetFileTypeOrderingSelector, receiveCall<getOrder>}};
  const Component component = RegisterComponent({{'dhlr', 'olds', 'test', 0, 0}, 1, "Old", operations, {}});
  // The four bytes are never set or looked at: the handler accepts any reference and reads from
  // shortWave.
  const OwnedHandle reference(NewHandle(4));
  Movie movie = nullptr;
  EXPECT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, reference, 'olds'), noErr);
  ASSERT_TRUE(movie);
  // The lower byte of a sample comes first in a wave file: "ab" becomes 0x6261 and "cd" becomes
  // 0x6463.
  EXPECT_EQ(soundOf(movie, 2, 1), (std::vector<std::int16_t>{'b' << 8 | 'a', 'd' << 8 | 'c'}));
  DisposeMovie(movie);
  // Only after the movie is gone, since its media reads through this component.
  UnregisterComponent(component);
}

TEST_F(MovieFormats, SoundThatIsMissingDoesNotBecomeSilence) {
  const Movie movie = NewMovie(0);
  const Track track = addSoundTrack(movie, 44100, 1, 44100, tone(441, 44100));
  OwnedHandle reference;
  OSType type = 0;
  ASSERT_EQ(GetMediaDataRef(GetTrackMedia(track), 1, reference.out(), &type, nullptr), noErr);
  // The data reference begins with the handle that holds the samples, hence the double step. Of
  // 44100 frames only 44100 bytes are left, one for each frame, so the later samples cannot be
  // read and the export must end with ioErr.
  SetHandleSize(*reinterpret_cast<Handle*>(*Handle{reference}), 44100);
  EXPECT_EQ(ConvertMovieToDataRef(movie, nullptr, refOf("half.wav"), 'alis', 'WAVE', 0,
                                  conversionReplacesFile, nullptr),
            ioErr);
  DisposeMovie(movie);
}

TEST_F(MovieFormats, WaveSettingsAreKeptAndHavePresets) {
  const OwnedInstance exporter(OpenDefaultComponent('spit', 'WAVE'));
  OwnedHandle settings, preset, now;
  // The preset goes into the exporter and has to come out again byte for byte, so the settings can
  // be stored and compared as plain data.
  EXPECT_EQ(GetComponentPublicResource(exporter, 'sttg', 2, preset.out()), noErr);
  EXPECT_EQ(MovieExportSetSettingsFromAtomContainer(exporter, Handle{preset}), noErr);
  EXPECT_EQ(MovieExportGetSettingsAsAtomContainer(exporter, now.out()), noErr);
  EXPECT_EQ(std::string(*now, static_cast<std::size_t>(GetHandleSize(now))),
            std::string(*preset, static_cast<std::size_t>(GetHandleSize(preset))));
  const Movie movie = NewMovie(0);
  addSoundTrack(movie, 48000, 1, 4800, tone(441, 48000));
  // The type is 0 because the exporter is handed over open, with its settings. The movie has one
  // channel, but the preset decides: 4800 frames of 2 * 3 bytes and the header make 28844.
  EXPECT_EQ(
      ConvertMovieToDataRef(movie, nullptr, refOf("out.wav"), 'alis', 0, 0, conversionReplacesFile, exporter),
      noErr);
  EXPECT_EQ(std::filesystem::file_size(pathOf("out.wav")), 44u + 4800 * 6) << "stereo with 24 bits";

  (*now)[GetHandleSize(now) - 1] = 17;
  // The line above has changed just the last byte of the settings. A sample size of 17 bits has to
  // be refused when it is set and not first during an export.
  EXPECT_EQ(MovieExportSetSettingsFromAtomContainer(exporter, Handle{now}), paramErr) << "no such size";
  bool isCancelled = false;
  // Being cancelled is no error: the call returns noErr and tells of it through the flag alone.
  EXPECT_EQ(MovieExportDoUserDialog(exporter, movie, nullptr, 0, 1, &isCancelled), noErr);
  EXPECT_TRUE(isCancelled) << "nobody is there";
  DisposeMovie(movie);
}

// With the voices, which six channels have in the centre alone.
TEST_F(MovieFormats, AllChannelsOfAWaveFileAreHeard) {
  const std::string format("fmt \x10\0\0\0\1\0\6\0\x44\xAC\0\0\x10\x13\x08\0\14\0\x10\0", 24);
  std::string samples;
  // A frame has 12 bytes, and only the third sample is not zero: its bytes 0 and 0x20 make 0x2000,
  // or 8192. The 4410 frames give 52920 bytes, which is 0xCEB8, the size in the data chunk.
  for (int i = 0; i < 4410; ++i) samples += std::string("\0\0\0\0\0\x20\0\0\0\0\0\0", 12);
  const std::string data = std::string("data\xB8\xCE\0\0", 8) + samples;
  write("six.wav", std::string("RIFF\0\0\0\0WAVE", 12) + format + data);
  const MovieIn opened("six.wav");
  ASSERT_TRUE(opened.movie);
  // Frame 1000, third channel: 6 * 1000 + 2 = 6002.
  EXPECT_GT(soundOf(opened.movie, 6, 2000)[6002], 8000);

  const OwnedInstance exporter(OpenDefaultComponent('spit', 'WAVE'));
  OwnedHandle inStereo;
  EXPECT_EQ(GetComponentPublicResource(exporter, 'sttg', 1, inStereo.out()), noErr);
  EXPECT_EQ(MovieExportSetSettingsFromAtomContainer(exporter, Handle{inStereo}), noErr);
  EXPECT_EQ(ConvertMovieToDataRef(opened.movie, nullptr, refOf("two.wav"), 'alis', 0, 0,
                                  conversionReplacesFile, exporter),
            noErr);
  const std::string two = read("two.wav");
  ASSERT_EQ(two.size(), 44u + 4 * 4410);
  // The upper byte of a sample in frame 2000. Above 0x10 means at least 0x1100 = 4352, so the
  // centre must be heard clearly in both channels and not be dropped.
  for (const std::size_t channel : {0, 1}) EXPECT_GT(two[44 + 4 * 2000 + 2 * channel + 1], 0x10) << channel;
}

TEST_F(MovieFormats, AWaveFileHasItsChannelsInTheOrderOfItsLoudspeakers) {
  const Movie movie = NewMovie(0);
  // Each channel has a constant level of its own, by which it is recognised later: 1/8, 2/8, 3/8
  // and 4/8 of full scale are 0x1000, 0x2000, 0x3000 and 0x4000.
  const Track track = addSoundTrack(movie, 48000, 4, 4800,
                                    [](std::uint32_t, std::uint32_t channel) { return (channel + 1) / 8.0; });
  // The layout names four descriptions, which must follow it directly in memory. Hence one struct,
  // passed with its whole size.
  struct {
    AudioChannelLayout layout{audioLayoutByDescriptions, 0, 4};
    AudioChannelDescription channels[4]{
        {audioChannelCenter, 0, {}}, {audioChannelLeft, 0, {}}, {audioChannelRight, 0, {}}, {9, 0, {}}};
  } film;
  const OwnedHandle handle(NewHandle(0));
  const auto description = reinterpret_cast<SoundDescriptionHandle>(Handle{handle});
  const auto stored = reinterpret_cast<SampleDescriptionHandle>(description);
  // The description is fetched, changed and put back. The export sees the new layout only after
  // SetMediaSampleDescription.
  GetMediaSampleDescription(GetTrackMedia(track), 1, stored);
  EXPECT_EQ(KMSoundDescriptionSetProperty(description, 'sdes', 'clay', sizeof film, &film), noErr);
  EXPECT_EQ(SetMediaSampleDescription(GetTrackMedia(track), 1, stored), noErr);
  EXPECT_EQ(ConvertMovieToDataRef(movie, nullptr, refOf("out.wav"), 'alis', 'WAVE', 0, conversionReplacesFile,
                                  nullptr),
            noErr);
  DisposeMovie(movie);
  const MovieIn opened("out.wav");
  ASSERT_TRUE(opened.movie);
  const std::vector<std::int16_t> sound = soundOf(opened.movie, 4, 100);
  // Frame 50 begins at 4 * 50 = 200. The movie has centre, left, right, behind, and the file left,
  // right, centre, behind: 0x1000, which was first, now comes third. Two steps are allowed for
  // rounding.
  for (const auto& [channel, level] : {std::pair(0, 0x2000), {1, 0x3000}, {2, 0x1000}, {3, 0x4000}})
    EXPECT_NEAR(sound[static_cast<std::size_t>(200 + channel)], level, 2) << channel;
  // The mask of loudspeakers in the longer format chunk: 12 bytes of file header, 8 of chunk
  // header and 20 of format come before it. Its lower byte 7 holds the three bits for left, right
  // and centre.
  constexpr std::size_t loudspeakers = 40;
  EXPECT_EQ(read("out.wav").substr(loudspeakers, 2), "\7\1") << "left, right, centre, and one behind";
}

// Neither the last moments nor the number of channels change on the way through a movie.
TEST_F(MovieFormats, SoundKeepsItsLengthAndChannels) {
  const Movie movie = NewMovie(0);
  // With one unit for each frame, 54441 frames are a whole duration. At 600 units a second a unit
  // has 73.5 frames, and the end would fall between two units.
  SetMovieTimeScale(movie, 44100);
  addSoundTrack(movie, 44100, 1, 54441, tone(441, 44100));
  const auto exported = [](Movie from, const char* name) {
    EXPECT_EQ(
        ConvertMovieToDataRef(from, nullptr, refOf(name), 'alis', 'WAVE', 0, conversionReplacesFile, nullptr),
        noErr);
    return read(name);
  };
  exported(movie, "first.wav");
  DisposeMovie(movie);
  const MovieIn first("first.wav");
  ASSERT_TRUE(first.movie);
  // The second file is made from the first, so whatever one passage loses shows as a difference
  // between them. The size is 44 + 108882 = 108926 bytes.
  const std::string second = exported(first.movie, "second.wav");
  EXPECT_EQ(second.size(), 44u + 2 * 54441) << "of one channel";
  EXPECT_TRUE(second == read("first.wav"));
}

// Nobody would notice before the film is gone.
TEST_F(MovieFormats, ShortMemoryLeavesAnErrorOrTheSameSound) {
  const Movie movie = NewMovie(0);
  const Track track = addSoundTrack(movie, 8000, 1, 80, tone(400, 8000));
  bool happened = true;
  // Each round lets a later request for memory fail, until a round passes in which none did. That
  // last one has to succeed.
  for (int n = 1; happened; ++n) {
    const OwnedHandle data(NewHandle(0));
    {
      // The failure lasts only for this block, so that the checks after it have memory again.
      // Whether it happened must be asked before it ends.
      const MemoryFailure failure(n);
      PutMovieIntoTypedHandle(movie, track, 'WAVE', data, 0, GetMovieDuration(movie), 0, nullptr);
      happened = failure.happened();
    }
    // An error is a fair result. Success is not, unless all 80 samples are there: 44 + 160 bytes.
    if (GetMoviesError() == noErr) {
      EXPECT_EQ(GetHandleSize(data), 44 + 2 * 80) << n;
    }
  }
  EXPECT_EQ(GetMoviesError(), noErr);
  DisposeMovie(movie);
}

TEST_F(MovieFormats, TextIsShownLineByLine) {
  // All in one: line ends of both kinds, a letter of two bytes, an empty line, and a last line
  // without an end. The 17 bytes are counted again below.
  write("notes.txt", "One\r\nTwo \xC3\xA9\n\nFour");
  write("notes.unknown", "One");
  const MovieIn opened("notes.txt");
  ASSERT_TRUE(opened.movie);
  const Media media = GetTrackMedia(GetMovieIndTrack(opened.movie, 1));
  std::string all;
  for (std::int32_t i = 0; i < GetMediaSampleCount(media); ++i) {
    const OwnedHandle sample(NewHandle(0));
    Size size = 0;
    // Each line lasts 1200 units of media time, so line i begins at i * 1200. An empty line has a
    // sample too, or the later ones would move forward.
    GetMediaSample(media, sample, 0, &size, i * 1200, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                   nullptr);
    // Two bytes with the length precede the text of a sample. The bar marks where each one ends,
    // so an empty line shows as two bars.
    all += std::string(*sample, static_cast<std::size_t>(size)).substr(2) + '|';
  }
  EXPECT_EQ(all, "One|Two é||Four|");
  EXPECT_EQ(read("notes.txt").size(), 17u) << "the samples went elsewhere";

  const FSSpec input = specOf("notes.txt"), output = specOf("notes.mov");
  EXPECT_EQ(ConvertFileToMovieFile(&input, &output, 0, 0, nullptr, conversionReplacesFile, nullptr, nullptr,
                                   nullptr),
            noErr);
  // The movie has to hold the text itself: with the source gone, a mere reference to it would lead
  // nowhere.
  std::filesystem::remove(pathOf("notes.txt"));
  const MovieIn saved("notes.mov");
  ASSERT_TRUE(saved.movie);
  EXPECT_EQ(GetMovieDuration(saved.movie), GetMovieDuration(opened.movie));
}

TEST_F(MovieFormats, TextsKeepTheirLettersWhateverTheyAreWrittenIn) {
  // 14000 times 5 bytes make 70000, more than the two-byte length of a sample can tell. Without a
  // line end it still has to be divided, and not within a letter.
  std::string longText;
  while (longText.size() < 70'000) longText += "Да ";
  const std::string russian = "Привет", hello = "Hi 🎬", mark = "\xEF\xBB\xBF";
  const std::string wide("\x4\x1F\x4\x40", 4);  // "Пр"
  // The same letters with and without a mark at the start, which must not become part of the text.
  // The bytes of "Caf\xE9" are no UTF-8, so they have to be read as single-byte letters.
  const struct {
    OSType type;
    std::string bytes, text;
  } cases[] = {{'TEXT', russian, russian},  {'TEXT', mark + russian, russian},
               {'TEXT', hello, hello},      {'TEXT', "\xFE\xFF" + wide, "Пр"},
               {'utxt', wide, "Пр"},        {'utxt', "\xFE\xFF" + wide, "Пр"},
               {'TEXT', "Caf\xE9", "Café"}, {'TEXT', longText, longText}};
  const auto textOf = [](Movie movie) {
    std::string all;
    // Goes on by two seconds, the time that each piece of text is shown, and joins the pieces
    // without anything between them.
    for (TimeValue time = 0; time < GetMovieDuration(movie); time += 2 * GetMovieTimeScale(movie)) {
      MRStringRef line = nullptr;
      const OwnedHandle sample(NewHandle(0));
      const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
      // Samples are found by media time, so the movie time is converted first.
      GetMediaSample(media, sample, 0, nullptr, time * GetMediaTimeScale(media) / GetMovieTimeScale(movie),
                     nullptr, nullptr, nullptr, nullptr, 1, nullptr, nullptr);
      const auto size = static_cast<MRIndex>(GetHandleSize(sample)) - 2;
      // UTF-8 has to be tried first, because it refuses bytes that do not fit. Roman takes any
      // bytes and would turn Russian into nonsense.
      for (const TextEncoding encoding : {encodingUTF8, encodingRoman}) {
        if (!line) line = MRStringCreateWithBytes(nullptr, *sample + 2, size, encoding, false);
      }
      // One Roman byte can need up to three in UTF-8, and one more is for the zero at the end.
      std::string utf8(static_cast<std::size_t>(size) * 3 + 1, '\0');
      MRStringGetCString(line, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8);
      MRRelease(line);
      all += utf8.c_str();
    }
    return all;
  };
  for (const auto& [type, bytes, text] : cases) {
    const Movie movie = NewMovie(0);
    OwnedHandle data;
    PtrToHand(bytes.data(), data.out(), static_cast<Size>(bytes.size()));
    PasteHandleIntoMovie(data, type, movie, 0, nullptr);
    EXPECT_EQ(GetMoviesError(), noErr);
    EXPECT_TRUE(textOf(movie) == text) << text.substr(0, 20);
    DisposeMovie(movie);
    // Only the plain text is also tried as a file.
    if (type != 'TEXT') continue;
    write("notes.txt", bytes);
    const MovieIn opened("notes.txt");
    ASSERT_TRUE(opened.movie);
    EXPECT_TRUE(textOf(opened.movie) == text) << text.substr(0, 20);
  }
}

TEST_F(MovieFormats, WhatProgramsKeepWithAMediaIsSaved) {
  write("notes.txt", "One");
  const MovieIn opened("notes.txt");
  KMAtomContainer own = nullptr, found = nullptr;
  ASSERT_EQ(KMNewAtomContainer(&own), noErr);
  EXPECT_EQ(KMInsertChild(own, 0, 'mine', 1, 0, 4, "data", nullptr), noErr);
  EXPECT_EQ(SetMediaPropertyAtom(GetTrackMedia(GetMovieIndTrack(opened.movie, 1)), own), noErr);
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(opened.movie, stored), noErr);
  Movie saved = nullptr;
  // The data references are not resolved, as only what is stored with the media matters here.
  ASSERT_EQ(NewMovieFromHandle(&saved, stored, newMovieDontResolveDataRefs, nullptr), noErr);
  EXPECT_EQ(GetMediaPropertyAtom(GetTrackMedia(GetMovieIndTrack(saved, 1)), &found), noErr);
  // found stays null if nothing was saved, so it is tested before the comparison and before it is
  // disposed of.
  EXPECT_TRUE(found && EqualHandles(found, own));
  if (found) KMDisposeAtomContainer(found);
  KMDisposeAtomContainer(own);
  DisposeMovie(saved);
}

TEST_F(MovieFormats, TextIsPasted) {
  const std::string text = "One\rTwo";
  Handle made = nullptr;
  PtrToHand(text.data(), &made, static_cast<Size>(text.size()));
  const OwnedHandle data(made);
  // Once for a movie that exists only in memory, and once for one with a file of its own to keep
  // the text in.
  for (const bool hasFile : {false, true}) {
    const FSSpec file = specOf("pasted.mov");
    std::int16_t fork = 0;
    Movie movie = nullptr;
    if (hasFile) {
      ASSERT_EQ(CreateMovieFile(&file, 'TEST', 0, createMovieFileDontCreateResFile, &fork, &movie), noErr);
    } else {
      movie = NewMovie(0);
    }
    PasteHandleIntoMovie(data, 'TEXT', movie, 0, nullptr);
    EXPECT_EQ(GetMoviesError(), noErr);
    // Two lines of two seconds at 600 units a second. The single \r counts as a line end.
    EXPECT_EQ(GetMovieDuration(movie), 2400);
    if (hasFile) {
      std::int16_t id = movieInDataForkResID;
      EXPECT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
      EXPECT_EQ(CloseMovieFile(fork), noErr);
    }
    DisposeMovie(movie);
  }
  const MovieIn saved("pasted.mov");
  ASSERT_TRUE(saved.movie);
  const OwnedHandle sample(NewHandle(0));
  // Time 1200 is where the second line begins. Its sample has the length 3 in two bytes, the upper
  // one first, and then "Two".
  EXPECT_EQ(GetMediaSample(GetTrackMedia(GetMovieIndTrack(saved.movie, 1)), sample, 0, nullptr, 1200, nullptr,
                           nullptr, nullptr, nullptr, 1, nullptr, nullptr),
            noErr);
  EXPECT_EQ(std::string(*sample, static_cast<std::size_t>(GetHandleSize(sample))), std::string("\0\3Two", 5));
}

// What an importer makes itself never goes into the data of somebody else, and lies in memory once.
TEST_F(MovieFormats, TextAndPicturesGoIntoAnyMovie) {
  write("notes.txt", "One");
  write("sound.wav",
        std::string(
            "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x44\xAC\0\0\x88\x58\1\0\2\0\x10\0data\4\0\0\0abcd", 48));
  const std::string before = read("sound.wav");
  const MovieIn sound("sound.wav");
  const Movie empty = NewMovie(0);
  std::vector<Handle> places;
  // The sound movie comes twice: its data belongs to sound.wav, and the second import meets the
  // text of the first.
  for (const Movie movie : {empty, sound.movie, sound.movie}) {
    const OwnedInstance importer(OpenDefaultComponent('eat ', 'TEXT'));
    Track track = nullptr;
    TimeValue added = 0;
    std::uint32_t did = 0;
    EXPECT_EQ(
        MovieImportDataRef(importer, refOf("notes.txt"), 'alis', movie, nullptr, &track, 0, &added, 0, &did),
        noErr);
    EXPECT_EQ(added, 2 * GetMovieTimeScale(movie));
    OwnedHandle dataRef;
    OSType type = 0;
    ASSERT_EQ(GetMediaDataRef(GetTrackMedia(track), 1, dataRef.out(), &type, nullptr), noErr);
    EXPECT_EQ(type, OSType{'hndl'});
    // The reference begins with the handle of the text. The same handle three times means that one
    // copy serves all the imports.
    places.push_back(*reinterpret_cast<Handle*>(*Handle{dataRef}));
  }
  EXPECT_EQ(places[0], places[1]);
  EXPECT_EQ(places[1], places[2]);
  EXPECT_TRUE(read("sound.wav") == before);
  DisposeMovie(empty);
}

// Other programs read them: new samples and the movie itself have to go elsewhere.
TEST_F(MovieFormats, ImportedFilesStayAsTheyAre) {
  // "One" is shorter than the eight bytes of an atom header, and "The text" has 'text' just where
  // the type of an atom would be. Neither may be taken for a movie.
  const struct {
    const char* name;
    std::string bytes;
  } files[] = {
      {"sound.wav", shortWave}, {"notes.txt", "Two\nLines"}, {"short.txt", "One"}, {"atom.txt", "The text"}};
  for (const auto& [name, bytes] : files) {
    write(name, bytes);
    const MovieIn opened(name);
    ASSERT_TRUE(opened.movie) << name;
    const Track title = NewMovieTrack(opened.movie, 0, 0, 0);
    // A media without a data reference of its own would write to the file of the movie. An
    // imported movie has none to offer, hence noMovieFound.
    EXPECT_EQ(BeginMediaEdits(NewTrackMedia(title, 'text', 600, nullptr, 0)), noMovieFound) << name;

    OwnedHandle text;
    PtrToHand("Title", text.out(), 5);
    const TimeValue before = GetMovieDuration(opened.movie);
    PasteHandleIntoMovie(text, 'TEXT', opened.movie, 0, nullptr);
    // Pasting works all the same and adds one line of two seconds, because that text is kept in
    // memory.
    EXPECT_EQ(GetMovieDuration(opened.movie), before + 2 * GetMovieTimeScale(opened.movie)) << name;

    ComponentInstance storage = nullptr;
    constexpr std::uint32_t forReadingAndWriting = 9;
    // Opening the file for writing is allowed. It is adding or updating the movie there that must
    // fail.
    EXPECT_EQ(OpenMovieStorage(refOf(name), 'alis', forReadingAndWriting, &storage), noErr);
    EXPECT_NE(AddMovieToStorage(opened.movie, storage), noErr) << name;
    EXPECT_NE(UpdateMovieInStorage(opened.movie, storage), noErr) << name;
    CloseMovieStorage(storage);
    EXPECT_FALSE(FlattenMovieDataToDataRef(opened.movie, flattenAddMovieToDataFork, refOf(name), 'alis',
                                           'TEST', 0, 0));
    EXPECT_EQ(GetMoviesError(), noMovieFound) << name;
    EXPECT_EQ(read(name), bytes) << name;
  }
}

// Nobody can tell then whose file it is.
TEST_F(MovieFormats, ImportedFilesStayAsTheyAreWhenMemoryIsShort) {
  const std::string text = "One\nTwo\n";
  write("notes.txt", text);
  // Made before the loop, so that the failing requests fall into the import and the edit and not
  // into the preparation.
  const OwnedHandle dataRef = refOf("notes.txt"), description(NewHandleClear(sizeof(TextDescription)));
  bool happened = true;
  for (int n = 1; happened; ++n) {
    {
      const MemoryFailure failure(n);
      Movie movie = nullptr;
      NewMovieFromDataRef(&movie, 0, nullptr, dataRef, 'alis');
      const Track track = movie ? NewMovieTrack(movie, 0, 0, 0) : nullptr;
      const Media media = track ? NewTrackMedia(track, 'text', 600, nullptr, 0) : nullptr;
      // Any step before may have failed for lack of memory. Should editing begin nevertheless, the
      // sample is really written, and if it went to the imported file the comparison below would
      // show it.
      if (media && BeginMediaEdits(media) == noErr) {
        AddMediaSample2(media, "\0\2no", 4, 600, 0,
                        reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr);
        EndMediaEdits(media);
      }
      if (movie) DisposeMovie(movie);
      happened = failure.happened();
    }
    ASSERT_EQ(read("notes.txt"), text) << "request " << n;
  }
}

TEST_F(MovieFormats, ImportedMemoryStaysAsItIs) {
  // The name begins with its length, 5. The literals are split because the a would otherwise be
  // read as a further digit of \x5.
  for (const auto& [name, bytes] : {std::pair<std::string, std::string>{"\x5"
                                                                        "a.txt",
                                                                        "One\nTwo\n"},
                                    {"\x5"
                                     "a.wav",
                                     shortWave}}) {
    Handle memory = nullptr;
    PtrToHand(bytes.data(), &memory, static_cast<Size>(bytes.size()));
    const OwnedHandle owned(memory);
    OwnedHandle reference;
    // The reference holds the handle itself, not a copy of the data, and then the name.
    PtrToHand(&memory, reference.out(), sizeof memory);
    PtrAndHand(name.data(), reference, static_cast<Size>(name.size()));
    // Twice, since disposing of the first movie must neither free nor change memory that belongs
    // to the caller.
    for (int times = 0; times < 2; ++times) {
      Movie movie = nullptr;
      ASSERT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, reference, 'hndl'), noErr);
      const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
      if (bytes == shortWave) {
        EXPECT_EQ(BeginMediaEdits(media), noMovieFound);
      }
      DisposeMovie(movie);
      EXPECT_EQ(std::string(*memory, static_cast<std::size_t>(GetHandleSize(memory))), bytes);
    }
  }
}

TEST_F(MovieFormats, WhoeverWaitsForTheTracksHearsOfThem) {
  write("notes.txt", "Two\nLines");
  write("sound.wav", shortWave);
  for (const char* name : {"notes.txt", "sound.wav"}) {
    const OwnedHandle file = refOf(name);
    int tracks = 0;
    NewMovieDataRef where{'alis', file};
    // Adds the number of tracks at the moment of the call. The sum is 1 only if the listener is
    // called with the track already there, and not again later.
    NewMovieListener listener{[](Word movie, OSType, OSType, Word seen) {
                                *seen.to<int*>() += GetMovieTrackCount(movie.to<Movie>());
                              },
                              &tracks};
    KMNewMovieProperty wishes[] = {{'dloc', 'dref', sizeof where, &where, 0},
                                   {'mprp', 'mvsc', sizeof listener, &listener, 0}};
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromProperties(2, wishes, 0, nullptr, &movie), noErr) << name;
    EXPECT_EQ(tracks, 1) << name;
    if (movie) DisposeMovie(movie);
  }
}

TEST_F(MovieFormats, WaveFilesOpenWhateverTheyAreCalled) {
  // The contents decide and not the name, even where the ending speaks for another kind of file.
  for (const char* name : {"sound.wav", "Sound 1", "sound.mp4", "sound.txt"}) {
    write(name, shortWave);
    const MovieIn sound(name);
    EXPECT_TRUE(sound.movie && GetMovieIndTrackType(sound.movie, 1, 'soun', matchesMediaType)) << name;
  }
}

// As recorders make them for hours. One sample is no zero: the first that a track has no room for.
TEST_F(MovieFormats, WaveFilesMayBeLongerThan4GBAndATrack) {
  // 3 billion frames of 4 bytes are 12 billion bytes. The silence is as many whole seconds as fit
  // into 31 bits of frames: 2147483647 / 48000 gives 44739 s, or 8589888000 bytes. The division
  // comes first and drops the part of a second.
  constexpr std::int64_t samples = 3'000'000'000, silence = INT32_MAX / 48000 * std::int64_t{4 * 48000},
                         headSize = 80;
  std::string head("RF64\xFF\xFF\xFF\xFFWAVEds64\x1C\0\0\0", 20);
  // Three sizes of 64 bits, the lowest byte first: the file without its first 8 bytes, the sound
  // in bytes, and the number of frames. The 32-bit fields are all ones and defer to these.
  for (const std::int64_t size : {headSize - 8 + 4 * samples, 4 * samples, samples})
    for (int i = 0; i < 8; ++i) head += static_cast<char>(size >> 8 * i);
  head +=
      std::string("\0\0\0\0fmt \x10\0\0\0\1\0\2\0\x80\xBB\0\0\0\xEE\2\0\4\0\x10\0data\xFF\xFF\xFF\xFF", 36);
  ASSERT_EQ(head.size(), std::size_t{headSize});
  write("long.wav", head);
  std::filesystem::resize_file(pathOf("long.wav"), headSize + 4 * samples);  // takes no room on the disk
  std::fstream file(pathOf("long.wav"), std::ios::in | std::ios::out | std::ios::binary);
  // One frame with 0x4000 in both channels, half of full scale. Closing the file then brings it to
  // the disk before the movie is opened.
  file.seekp(headSize + silence).write("\0\x40\0\x40", 4);
  file.close();
  const MovieIn sound("long.wav");
  ASSERT_TRUE(sound.movie);
  // 1.5 billion units fit into a signed 32-bit time, which 3 billion would not. One unit is
  // therefore two frames.
  EXPECT_EQ(GetMovieDuration(sound.movie), samples / 2) << "which has 31 bits";
  // silence / 4 is the frame and silence / 8 its movie time. One unit earlier is two frames
  // earlier, so the sound has to be third of the four.
  const std::vector<float> heard = extractSound(sound.movie, silence / 8 - 1, 4);
  EXPECT_EQ(heard, (std::vector<float>{0, 0, 0.5, 0}));
  std::filesystem::remove(pathOf("long.wav"));
}

// Files that are cut short or lie about their sizes are no movies, and nothing worse.
TEST_F(MovieFormats, DamagedWaveFilesAreNotRead) {
  const std::string format("fmt \x10\0\0\0\1\0\2\0\x44\xAC\0\0\x10\xB1\2\0\4\0\x10\0", 24);
  const std::string data("data\4\0\0\0abcd", 12);
  // A size that is zero or too large is forgiven in the data chunk if samples follow, and they are
  // read up to the end of the file. In a chunk before it the same size hides all that comes after.
  // Offsets 20 and 22 in the format are the bytes of a frame and the bits of a sample.
  const struct {
    const char* name;
    std::string chunks;
    bool isRead;
  } cases[] = {{"whole", format + data, true},
               {"longer than the file", format + std::string("data\xFF\xFF\xFF\xFF", 8) + "abcd", true},
               {"from an interrupted recorder", format + std::string("data\0\0\0\0", 8) + "abcd", true},
               {"of 12 bits", std::string(format).replace(22, 1, 1, 12) + data, true},
               {"without samples", format + std::string("data\0\0\0\0", 8), false},
               {"without a format", data, false},
               {"a short format", format.substr(0, 12), false},
               {"a frame of no size", std::string(format).replace(20, 1, 1, '\0') + data, false},
               {"a chunk past the end", "junk\xFF\xFF\xFF\xFF" + format + data, false}};
  for (const auto& each : cases) {
    // The size in the file header is zero in all cases, also in those that have to be read.
    write("sound.wav", std::string("RIFF\0\0\0\0WAVE", 12) + each.chunks);
    EXPECT_EQ(MovieIn("sound.wav").movie != nullptr, each.isRead) << each.name;
  }
}
