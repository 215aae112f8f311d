// Opening movies from a data handler that does not have all of the data yet, or makes the movie itself.
#include <algorithm>
#include <utility>

#include "foundation/atoms.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/opening.h"
#include "movie/records.h"
#include "tests/moviefile/opening.h"
#include "tests/support/usual_components.h"

namespace {

constexpr OSErr isNotThere = -2149;

// What the handler below serves.
struct {
  std::string bytes;
  // Bytes from here on have not come yet. None at all means that even the size is unknown.
  std::size_t arrived;
  OSType fileType;
  std::string mimeType;
  bool makesMovie;
  OSErr missing = isNotThere, later = isNotThere;  // as long as nothing has come: first, and from then on
} served;

ComponentResult canUse(Word, Word, std::uint32_t* flags) {
  *flags = 1;
  return noErr;
}
ComponentResult accept(Word, Word) { return noErr; }
ComponentResult beginReading(Word) { return noErr; }
ComponentResult getFileType(Word, OSType* type) {
  *type = served.fileType;
  return noErr;
}
ComponentResult getMIMEType(Word, unsigned char* type) {
  // A Pascal string: the length goes into the first byte, at most 255 characters after it.
  type[0] = static_cast<unsigned char>(served.mimeType.copy(reinterpret_cast<char*>(type + 1), 255));
  return noErr;
}
ComponentResult getSize(Word, std::int64_t* size, Word, Word) {
  // Gives the present error and puts the later one in its place, so from the second question on
  // the answer can be another. With the default both are the same.
  if (served.arrived == 0) return std::exchange(served.missing, served.later);
  *size = static_cast<std::int64_t>(served.bytes.size());
  return noErr;
}
ComponentResult getAvailable(Word, std::int64_t* size) {
  *size = static_cast<std::int64_t>(served.arrived);
  return noErr;
}
ComponentResult read(Word, char* bytes, const std::int64_t* offset, Word size, Word, Word, Word) {
  const auto start = static_cast<std::size_t>(*offset), count = size.to<std::size_t>();
  // A read that reaches past what has come fails as a whole. With 500 of 1000 bytes there, 8 bytes
  // at 496 are not there yet; once all have come, the same reach past the end is the end of the
  // file.
  if (start + count > served.arrived) {
    return served.arrived < served.bytes.size() ? served.missing : OSErr{eofErr};
  }
  served.bytes.copy(bytes, count, start);
  return noErr;
}
ComponentResult getMovie(Word, Movie* movie, Word) {
  if (!served.makesMovie) return 0x80008002;
  *movie = NewMovie(0);
  // One track, as open() expects of every movie it gets.
  NewMovieTrack(*movie, 0, 0, 0);
  return noErr;
}

class ArrivingData : public testing::Test {
 protected:
  ArrivingData() {
    static constexpr ComponentOperation operations[] = {
        {DataHCanUseDataRefSelector, receiveCall<canUse>},
        {DataHSetDataRefSelector, receiveCall<accept>},
        {DataHOpenForReadSelector, receiveCall<beginReading>},
        {DataHGetHaldenOSFileTypeSelector, receiveCall<getFileType>},
        {DataHGetMIMETypeSelector, receiveCall<getMIMEType>},
        {DataHGetFileSizeAsyncSelector, receiveCall<getSize>},
        {DataHGetAvailableFileSize64Selector, receiveCall<getAvailable>},
        {DataHScheduleData64Selector, receiveCall<read>},
        {DataHGetMovieSelector, receiveCall<getMovie>},
    };
    EnterMovies();
    handler_ = RegisterComponent({{'dhlr', 'late', 'test', componentIsThreadSafe, 0}, 1, "", operations, {}});
    // Also puts both errors back to their defaults, so nothing is left from the test before.
    served = {};
  }
  ~ArrivingData() override {
    UnregisterComponent(handler_);
    ExitMovies();
  }

  // Who was asked.
  static std::string open(std::uint32_t flags, OSErr* error) {
    // The contents do not matter, since the handler serves the same data for any reference.
    const OwnedHandle dataRef(QRMemNewHandle(1));
    Movie movie = nullptr;
    asked.clear();
    *error = NewMovieFromDataRef(&movie, flags | newMovieDontResolveDataRefs, nullptr, dataRef, 'late');
    EXPECT_EQ(movie == nullptr, *error != noErr);
    if (movie) {
      EXPECT_EQ(GetMovieTrackCount(movie), 1);
      EXPECT_EQ((*movie)->importing.loadingImporters != nullptr, asked == "l");
      DisposeMovie(movie);
    }
    return asked;
  }

 private:
  Component handler_;
};

}  // namespace

TEST_F(ArrivingData, IsOpenedAsSoonAsThereIsEnough) {
  const Importer<'t'> byType('TST1', 0);
  const Importer<'b'> byBrand('BRND', declaresBrands | importsFirst, 'ftyp', "br01");
  // The 'free' atom takes 1008 bytes, so at 500 the movie behind it has not begun to arrive.
  const std::string movie = atom('free', std::string(1000, ' ')) + storedMovie();
  // The 'ftyp' atom is 20 bytes long and complete when 100 have come, but the importer for its
  // brand is not asked before all is there.
  const std::string branded = atom('ftyp', "br0112340000") + storedMovie();
  // An atom's size counts its header of 8 bytes, so a 3 at the start can't be one.
  const std::string noAtoms = number(3) + "what is this";
  constexpr std::size_t all = std::string::npos;
  // With newMovieNoPartialImport the incomplete cases stay errors even when a component could
  // begin with a part.
  constexpr std::uint32_t later = newMovieAsyncOK, alone = newMovieAsyncOK | newMovieNoPartialImport;
  const struct {
    const std::string& bytes;
    std::size_t arrived;
    OSType fileType;
    std::uint32_t flags;
    const char *asked, *askedWhenPart;  // the second with a component that begins with what is there
    OSErr error, errorWhenPart;
  } cases[] = {
      {movie, all, 0, 0, "", "", noErr, noErr},
      {movie, all, 0, later, "", "", noErr, noErr},
      {movie, 500, 0, later, "", "l", isNotThere, noErr},
      {movie, 500, 0, alone, "", "", isNotThere, isNotThere},
      {movie, 0, 0, later, "", "l", isNotThere, noErr},
      {branded, all, 0, later, "b", "b", noErr, noErr},
      {branded, 100, 0, alone, "", "", isNotThere, isNotThere},
      {noAtoms, all, 'TST1', 0, "t", "t", noErr, noErr},
      {noAtoms, all, 'TST1', later, "t", "t", noErr, noErr},
      {noAtoms, all, 0, later, "", "", noMovieFound, noMovieFound},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    // npos is cut down to the length, which means that everything has come.
    served = {one.bytes, std::min(one.arrived, one.bytes.size()), one.fileType, {}, false};
    OSErr error = noErr;
    EXPECT_EQ(open(one.flags, &error), one.asked);
    EXPECT_EQ(error, one.error);
    // Registered after the first opening and gone at the end of the round, so each case is tried
    // without it and then with it. It makes a difference in the two cases where a part has come,
    // or nothing yet, and a partial import is allowed.
    const Importer<'l'> beginner('hmov', 0, 0, {}, 'idlr');
    EXPECT_EQ(open(one.flags, &error), one.askedWhenPart);
    EXPECT_EQ(error, one.errorWhenPart);
  }
}

// Its handler has no name and no type for it.
TEST_F(ArrivingData, IsOpenedEarlyWhenItIsAFilmOfAnotherProgram) {
  const std::string film = atom('ftyp', "qt  " + number(0) + "qt  ") + storedMovie();
  OSErr error = noErr;
  // The film is there up to its last byte and the 'mdat' atom after it is wholly missing, so the
  // movie can be opened while its media data are still to come.
  served = {film + atom('mdat', std::string(1000, ' ')), film.size(), 0, {}, false};
  open(newMovieAsyncOK, &error);
  EXPECT_EQ(error, noErr);
}

TEST_F(ArrivingData, TellsWhyItNeverComes) {
  // The first question for the size is answered with "not there", the following ones with permErr.
  // The opening has to report the second, which is the real reason.
  served = {"refused", 0, 0, {}, false, isNotThere, permErr};
  OSErr error = noErr;
  open(newMovieAsyncOK, &error);
  EXPECT_EQ(error, permErr);
}

TEST_F(ArrivingData, MayBeAMovieAlready) {
  // There are no bytes at all, so the movie can come from getMovie() alone, and no importer is
  // asked.
  served.makesMovie = true;
  OSErr error = noErr;
  EXPECT_EQ(open(0, &error), "");
  EXPECT_EQ(error, noErr);
}

TEST_F(ArrivingData, IsReadByTheImporterForItsMIMEType) {
  // Packs the type as the one 'mime' child of an atom container and returns its bytes, the form in
  // which an importer declares what it reads.
  const auto declaring = [](const std::string& type) {
    OwnedContainer types;
    KMNewAtomContainer(types.out());
    KMInsertChild(types, rootAtom, 'mime', 1, 0, static_cast<std::int32_t>(type.size()), type.data(),
                  nullptr);
    return contentsOf(KMAtomContainer{types});
  };
  // Takes away the usual importer for 'TEXT', so that the one made below is found.
  removeUsualComponents('eat ', 'TEXT');
  const Importer<'p'> plain('PLAI', declaresMIMETypes, 'mime', declaring("text/plain"));
  const Importer<'a'> special('SPEC', declaresMIMETypes, 'mime', declaring("application/x-test"));
  const Importer<'t'> text('TEXT', 0);
  // Upper and lower case are the same, and what follows the semicolon is left out. A type that
  // lacks its last letter matches nothing. In the last case both importers would fit, and the file
  // type goes before the MIME type.
  const struct {
    const char* mimeType;
    OSType fileType;
    const char* asked;
  } cases[] = {
      {"Application/X-Test; version=2", 0, "a"},
      {"application/x-tes", 0, ""},
      {"text/plain; charset=utf-8", 0, "p"},
      {"text/plain", 'TEXT', "t"},
  };
  for (const auto& one : cases) {
    // 15 is the whole length of the text, so nothing is missing and the choice depends on the
    // types alone.
    served = {"anything at all", 15, one.fileType, one.mimeType, false};
    OSErr error = noErr;
    EXPECT_EQ(open(0, &error), one.asked) << one.mimeType;
    // An empty string of letters means that nobody was found to read it.
    EXPECT_EQ(error, *one.asked ? noErr : noMovieFound);
  }
}
