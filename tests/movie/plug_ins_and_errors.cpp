// Plug-ins call the library themselves, and each such call forgets the thread's error.
#include <thread>
#include <unordered_map>

#include "host/quorel/record.h"
#include "host/service_role.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "tests/movie/away_clip.h"
#include "tests/movie/video.h"

namespace {

void callLibrary() { getAtomSize(nullptr, 0); }

// Stands in for a component, and calls the library before and after each of its operations.
template <OSType type>
class Talkative {
 public:
  explicit Talkative(OSType subtype) {
    ComponentDescription wanted{type, subtype, 0, 0, 0};
    const Component usual = FindNextComponent(nullptr, &wanted);
    GetComponentInfo(usual, &wanted, nullptr);
    const OperationTable& operations = recordOf(usual)->operations;
    std::vector<ComponentOperation> talking{{openComponentSelector, call}, {closeComponentSelector, call}};
    for (int selector = INT16_MIN; selector <= INT16_MAX; ++selector) {
      const auto number = static_cast<std::int16_t>(selector);
      const ComponentFunction function = operations.find(number);
      if (!function) continue;
      functions[number] = function;
      if (number != openComponentSelector && number != closeComponentSelector)
        talking.push_back({number, call});
    }
    UnregisterComponent(usual);
    RegisterComponent({wanted, 1, "Talkative", talking, {}});
  }

 private:
  static ComponentResult call(ComponentCallBlock* block, Word storage) {
    callLibrary();
    const auto function = functions.find(block->selector);
    const ComponentResult result =
        function == functions.end() ? badSelector : function->second(block, storage);
    callLibrary();
    return result;
  }
  static inline std::unordered_map<std::int16_t, ComponentFunction> functions;
};

}  // namespace

TEST(PlugInsAndErrors, WhatAClientsCallRecordedStaysWhenPlugInsCallTheLibrary) {
  ASSERT_EQ(EnterMovies(), noErr);
  const Talkative<'mhlr'> media('vide');
  const Talkative<'dhlr'> files('alis');
  const ClipOnADisk clip;
  const OwnedHandle stored(NewHandle(0));
  const Movie whole = NewMovie(newMovieActive);
  const MemoryTrack other(whole, 'vide', {0, 0, 20, 40});
  other.add({blue}, 600);
  clip.addTo(whole);
  ASSERT_EQ(PutMovieIntoHandle(whole, stored), noErr);
  clip.takeAway();
  Movie film = nullptr;
  const struct {
    const char* name;
    OSErr error;
    void (*call)(Handle stored, Movie* film);
  } calls[] = {
      {"opening", -2000,
       [](Handle stored, Movie* film) { NewMovieFromHandle(film, stored, newMovieActive, nullptr); }},
      {"switching the track on", -2035,
       [](Handle, Movie* film) { SetTrackEnabled(GetMovieIndTrack(*film, 2), true); }},
  };
  for (const auto& each : calls) {
    each.call(stored, &film);
    EXPECT_EQ(GetMoviesError(), each.error) << each.name;
  }
  DisposeMovie(film);
  DisposeMovie(whole);
  ExitMovies();
}

TEST(PlugInsAndErrors, ThreadsOfTheLibraryDoNotHideTheClientsError) {
  ASSERT_EQ(EnterMovies(), noErr);
  SetTrackEnabled(nullptr, true);
  std::thread([] {
    const ServiceThreadRole role;
    callLibrary();
    EXPECT_EQ(GetMoviesError(), noErr);
    SetMovieRate(nullptr, 0);
  }).join();
  EXPECT_EQ(GetMoviesError(), invalidTrack);
  ExitMovies();
}
