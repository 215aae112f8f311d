// Opening files, also by importers that only tell that they were asked.
#pragma once

#include <fstream>

#include "host/aliases.h"
#include "kinemo/calls/movie_importer.h"
#include "moviefile/open/importers.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/host_folder.h"

// What the importers did, a letter for each.
inline std::string asked;

// The letter fixes the behaviour when the code is compiled: 'l' also reports through did that
// loading goes on, 'x' fails, other letters just succeed. The new track's width is the letter's
// code in 16.16 fixed point, so 'a' makes a track 97 wide and 1 high, which tells afterwards whose
// track it is.
template <char name>
ComponentResult importAs(Word, Word, Word, Word movie, Word, Word used, Word, Word, Word, Word did) {
  constexpr std::uint32_t goesOnLoading = 0x20;
  asked += name;
  if (name == 'l') *did.to<std::uint32_t*>() = goesOnLoading;
  *used.to<Track*>() = NewMovieTrack(movie.to<Movie>(), name << 16, 1 << 16, 0);
  // 'x' fails after it has noted its letter and made its track, so whoever asked it is left with a
  // movie that is partly filled.
  return name == 'x' ? paramErr : noErr;
}
// The file call has one word fewer before the movie, so the movie comes third here and fourth in
// importAs. The words that importAs does not read are passed on empty.
template <char name>
ComponentResult importFileAs(Word, Word, Word movie, Word track, Word used, Word, Word, Word, Word did) {
  return importAs<name>({}, {}, {}, movie, track, used, {}, {}, {}, did);
}
// Gives the same sureness for whatever it is shown and leaves asked alone, so a letter there
// stands for an import and not for a mere question.
template <char name, std::uint8_t sureness>
ComponentResult validate(Word, Word, Word, std::uint8_t* valid) {
  *valid = sureness;
  return noErr;
}

// Takes data references and files, or only files when the flags say importsFiles.
template <char name, std::uint8_t sureness = 1>
class Importer {
 public:
  Importer(OSType subtype, std::uint32_t flags, OSType resourceType = 0, std::string_view resource = {},
           OSType type = 'eat ') {
    static constexpr ComponentOperation operations[] = {
        {MovieImportDataRefSelector, receiveCall<importAs<name>>},
        {MovieImportFileSelector, receiveCall<importFileAs<name>>},
        {MovieImportValidateDataRefSelector, receiveCall<validate<name, sureness>>},
    };
    const ComponentResource resources[] = {{resourceType, 1, resource}};
    // With importsFiles in flags, data references are left out and files come from flags itself;
    // otherwise both bits are set here.
    const std::uint32_t common =
        importsInPlace | componentIsThreadSafe | (flags & importsFiles ? 0u : importsDataRefs | importsFiles);
    component_ = RegisterComponent({{type, subtype, 'test', common | flags, 0},
                                    1,
                                    "Importer",
                                    operations,
                                    std::span(resources, resourceType ? 1 : 0)});
  }
  // The importer can be found as long as this object lives, so a test keeps it in scope while it
  // opens files.
  ~Importer() { UnregisterComponent(component_); }
  Component component() const { return component_; }

 private:
  Component component_;
};

class Opening : public testing::Test {
 protected:
  Opening() {
    EnterMovies();
    asked.clear();
  }
  ~Opening() override { ExitMovies(); }

  // With type 0 the file is left without Finder information, so just its name and bytes can tell
  // what it is.
  FSSpec fileWith(const std::string& name, const std::string& bytes, OSType type = 0) {
    const std::string path = (scratchFolder() / name).string();
    std::ofstream(path, std::ios::binary) << bytes;
    FSSpec file;
    EXPECT_EQ(NativePathNameToFSSpec(path.c_str(), &file), noErr);
    const FilewellInfo info{type, 0, 0, {}, 0};
    if (type) {
      EXPECT_EQ(FSpSetFInfo(&file, &info), noErr);
    }
    return file;
  }
  // As a file, or as data of which nothing but a URL is known. Answers who was asked.
  static std::string open(const FSSpec& file, bool asURL, OSErr* error) {
    OwnedHandle dataRef;
    OSType type = 'alis';
    if (asURL) {
      char path[1024];
      FSSpecToNativePathName(&file, path, sizeof path);
      const std::string url = std::string("file://") + path;
      EXPECT_EQ(KMNewDataReferenceFromURL(url.data(), static_cast<std::uint32_t>(url.size()), keepFileURL,
                                          dataRef.out(), &type),
                noErr);
    } else {
      EXPECT_EQ(NewAliasMinimal(&file, dataRef.out()), noErr);
    }
    Movie movie = nullptr;
    std::int16_t id = 0;
    // Cleared right before the call, so the answer holds the letters of this one opening.
    asked.clear();
    *error = NewMovieFromDataRef(&movie, newMovieDontResolveDataRefs, &id, dataRef, type);
    EXPECT_EQ(GetMoviesError(), *error);
    EXPECT_EQ(movie == nullptr, *error != noErr);
    if (movie) {
      // The id is -1 for a file that was opened without asking an importer. By URL, or through an
      // importer, it is 0.
      EXPECT_EQ(id, asURL || !asked.empty() ? 0 : -1);
      EXPECT_EQ(GetMovieTrackCount(movie), 1);
      EXPECT_FALSE(HasMovieChanged(movie));
      DisposeMovie(movie);
    }
    return asked;
  }
};
