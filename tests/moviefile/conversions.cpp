// What a conversion was to replace is there until the new file is whole.
#include "tests/moviefile/saved_film.h"

namespace {

constexpr const char* film = "film.mov";
constexpr const char* source = "source.mov";
constexpr auto inData = movieInDataForkResID;

// The two films are made with different last arguments, 600 and 900, so the old one and the
// converted one are not alike.
void makeBoth() {
  create(film, withoutResources, inData, 600);
  create(source, withoutResources, inData, 900);
}
// For a conversion that finds nothing to replace.
void makeSource() { create(source, withoutResources, inData, 900); }

OwnedHandle aliasOf(const char* name) {
  const FSSpec file = fileNamed(name);
  OwnedHandle alias;
  EXPECT_EQ(KMNewAlias(&file, alias.out(), false), noErr);
  return alias;
}

// Keeps the source open for as long as a conversion reads from it. The movie is null before the
// body of the constructor runs, so a failed opening leaves nothing to dispose of.
struct Opened {
  explicit Opened(const char* name) {
    EnterMovies();
    NewMovieFromDataRef(&movie, 0, nullptr, aliasOf(name), 'alis');
  }
  ~Opened() {
    if (movie) DisposeMovie(movie);
  }
  Movie movie = nullptr;
};

OSErr exportTo(const char* name, ComponentInstance exporter) {
  const Opened opened(source);
  return ConvertMovieToDataRef(opened.movie, nullptr, aliasOf(name), 'alis', 'MooV', 0,
                               conversionReplacesFile, exporter);
}
OSErr exportToFile(const char* name, ComponentInstance exporter) {
  const Opened opened(source);
  FSSpec file = fileNamed(name);
  // The result is fetched from GetMoviesError afterwards, as it is for the import below.
  ConvertMovieToFile(opened.movie, nullptr, &file, 'MooV', 0, 0, nullptr, conversionReplacesFile, exporter);
  return GetMoviesError();
}
OSErr import(const char* name) {
  EnterMovies();
  ConvertDataRefToMovieDataRef(aliasOf(source), 'alis', aliasOf(name), 'alis', 0, conversionReplacesFile,
                               nullptr, nullptr, nullptr);
  return GetMoviesError();
}
OSErr importFile(const char* name) {
  EnterMovies();
  const FSSpec input = fileNamed(source), output = fileNamed(name);
  return ConvertFileToMovieFile(&input, &output, 0, 0, nullptr, conversionReplacesFile, nullptr, nullptr,
                                nullptr);
}

// The movie atom, and two fragments behind it.
OSErr saveInFragments(const char* name) {
  const Opened opened(source);
  // Puts 10 units of media in front of the track, twice, so the film that is saved is longer than
  // its source.
  for (int i = 0; i < 2; ++i) InsertMediaIntoTrack(GetMovieIndTrack(opened.movie, 1), 0, 0, 10, 0x10000);
  // Asked for each property in turn, this turns fragments on and gives 10/600 of a second for both
  // durations. For all others it answers that nothing was given, which leaves them to the one who
  // asks.
  const auto settings = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = true;
    const bool isDuration = property == 'mfid' || property == 'mffd';
    if (isDuration) *static_cast<TimeRecord*>(value) = {10, 600, nullptr};
    return property == 'mfrg' || isDuration ? OSErr{noErr} : flattenNotGiven;
  };
  return FlattenMovieDataWithProc(opened.movie, aliasOf(name), 'alis', settings, nullptr);
}

// The name becomes part of the name of the test, so it must be unique and have only letters and
// digits.
struct Case {
  const char* name;
  Saving saving;
};
// GoogleTest finds this by its name, and prints it instead of the bytes of the case.
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }
class Converting : public testing::TestWithParam<Case> {};

const auto look = [] { return seenIn(film); };

// Each case says how to prepare the files, how to convert, and how to look at the result. Only the
// second begins without a film to replace.
const Case cases[] = {
    {"ByExporter", {makeBoth, [] { return exportTo(film, nullptr); }, look}},
    {"ByExporterAnew", {makeSource, [] { return exportTo(film, nullptr); }, look}},
    {"WholeMovie", {makeBoth, [] { return exportTo(film, exportAsWholeMovie); }, look}},
    {"ReferenceMovie", {makeBoth, [] { return exportTo(film, exportAsReferenceMovie); }, look}},
    {"FileByExporter", {makeBoth, [] { return exportToFile(film, nullptr); }, look}},
    {"FileAsWholeMovie", {makeBoth, [] { return exportToFile(film, exportAsWholeMovie); }, look}},
    {"InFragments", {makeBoth, [] { return saveInFragments(film); }, look}},
    {"ImportedData", {makeBoth, [] { return import(film); }, look}},
    {"ImportedFile", {makeBoth, [] { return importFile(film); }, look}},
};
// A test is then called Of/Converting.KeepsTheOldOrHasTheNew/InFragments, by which it can be run
// alone.
INSTANTIATE_TEST_SUITE_P(Of, Converting, testing::ValuesIn(cases),
                         [](const auto& each) { return std::string(each.param.name); });

}  // namespace

TEST_P(Converting, KeepsTheOldOrHasTheNew) {
  { const Library loadsPlugIns; }  // once for all processes
  expectNothingIsLost(GetParam().saving);
}
