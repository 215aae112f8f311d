// Importers that only tell that they were asked.
#pragma once

#include "kinemo/calls/movie_importer.h"
#include "moviefile/open/importers.h"
#include "tests/moviefile/stored_movie.h"

// What the importers did, a letter for each.
inline std::string asked;

// Notes its letter and makes a track whose width is the code of that letter, 97 for a, so that a
// test can see from the movie who made it. The letter l also reports that loading goes on, and x
// fails, but only after its track is made.
template <char name>
ComponentResult importAs(Word, Word, Word, Word movie, Word, Word used, Word, Word, Word, Word did) {
  constexpr std::uint32_t goesOnLoading = 0x20;
  asked += name;
  if (name == 'l') *did.to<std::uint32_t*>() = goesOnLoading;
  *used.to<Track*>() = NewMovieTrack(movie.to<Movie>(), name << 16, 1 << 16, 0);
  return name == 'x' ? paramErr : noErr;
}
// Answers with the given sureness and leaves no letter in asked, which holds imports only.
template <char name, std::uint8_t sureness>
ComponentResult validate(Word, Word, Word, std::uint8_t* valid) {
  *valid = sureness;
  return noErr;
}

// Registered for as long as the object lives, so a test puts importers in place by declaring them.
template <char name, std::uint8_t sureness = 1>
class Importer {
 public:
  Importer(OSType subtype, std::uint32_t flags, OSType resourceType = 0, std::string_view resource = {},
           OSType type = 'eat ') {
    static constexpr ComponentOperation operations[] = {
        {MovieImportDataRefSelector, receiveCall<importAs<name>>},
        {MovieImportValidateDataRefSelector, receiveCall<validate<name, sureness>>},
    };
    // With a resource type of 0 the span below is empty, and the component has no resource.
    const ComponentResource resources[] = {{resourceType, 1, resource}};
    constexpr std::uint32_t common = importsDataRefs | importsFiles | importsInPlace | componentIsThreadSafe;
    component_ = RegisterComponent({{type, subtype, 'test', common | flags, 0},
                                    1,
                                    "Importer",
                                    operations,
                                    std::span(resources, resourceType ? 1 : 0)});
  }
  ~Importer() { UnregisterComponent(component_); }
  Component component() const { return component_; }

 private:
  Component component_;
};
