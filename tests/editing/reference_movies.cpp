// Movies that list others, and which of them the user gets.
#include "editing/reference_movies/reference_movies.h"

#include "foundation/preferences.h"
#include "host/components.h"
#include "host/counting.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/bandwidth_tests.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/network_status.h"
#include "kinemo/reference_movies.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/network_status.h"

namespace {

// Keeps the low two of four bytes, so -1 becomes 0xFFFF.
std::string shortNumber(int value) { return number(static_cast<std::uint32_t>(value)).substr(2); }

// A movie at http://NAME.example/; its other atoms say whom it suits.
std::string choice(char name, const std::string& conditions) {
  // The size counts the 17 characters of the address and no closing zero.
  const std::string url = std::string("http://") + name + ".example/";
  return atom(
      'rmda',
      atom('rdrf', number(0) + "url " + number(static_cast<std::uint32_t>(url.size())) + url) + conditions);
}
std::string rate(std::uint32_t bytes) { return atom('rmdr', number(0) + number(bytes)); }
std::string language(int code) { return atom('rmla', number(0) + shortNumber(code)); }
// Unlike the rate and the language, the value here follows no leading zero field.
std::string quality(std::uint32_t value) { return atom('rmqu', number(value)); }

// Owns a list of choices parsed from atoms. A failed parse is kept in error instead of ending the
// test, so that damaged atoms can be tried too.
class Listed {
 public:
  explicit Listed(const std::string& choices) {
    const std::string bytes = atom('rmra', choices);
    QRMemPtrToHand(bytes.data(), atom_.out(), static_cast<Size>(bytes.size()));
    error = kmParseReferenceAtom(atom_, &list);
  }
  // The list can be null here, after a failed parse or once a movie has taken it over. The atom it
  // was read from is a member and so outlives it.
  ~Listed() { kmDisposeMovieChoiceList(list); }
  // The names, the best one first.
  std::string sorted(std::uint32_t speed) const {
    OwnedContainer choices;
    EXPECT_EQ(kmSortReferenceMoviesWithSpeed(list, speed, choices.out()), noErr);
    std::string names;
    for (const std::int16_t i : upTo(KMCountChildrenOfType_priv(choices, rootAtom, 'rdrf'))) {
      char data[64];
      const KMAtom found = KMFindChildByIndex_priv(choices, rootAtom, 'rdrf', i, nullptr);
      // An entry is 12 + 17 = 29 bytes, less than the 64 on offer, which the true allows.
      EXPECT_EQ(KMCopyAtomDataToPtr_priv(choices, found, true, sizeof data, data, nullptr), noErr);
      names += data[12 + 7];
    }
    return names;
  }
  // For a reference movie at this address.
  std::uint32_t speed(std::string_view place = {}) const {
    OwnedHandle dataRef;
    QRMemPtrToHand(place.data(), dataRef.out(), static_cast<Size>(place.size()));
    PublicMovieReadState source{};
    // Without a place the source has a null parent, not an empty handle.
    source.parentDataRef = place.empty() ? nullptr : Handle{dataRef};
    source.parentDataRefType = 'url ';
    std::uint32_t found = 0;
    EXPECT_EQ(kmGetReferenceDesiredSpeed(&source, list, &found), noErr);
    return found;
  }

  OSErr error;
  MovieChoiceList list = nullptr;

 private:
  OwnedHandle atom_;
};

class ReferenceMovies : public testing::Test {
 protected:
  // The cache and the preferences outlive a test, and a speed left in them would change what the
  // next one finds.
  ~ReferenceMovies() override {
    KMSBandwidthCacheReset();
    EXPECT_EQ(SetKinemoPreference_priv('fsbw', nullptr), noErr);
    EXPECT_EQ(SetKinemoPreference_priv('acsd', nullptr), noErr);
  }
  // Replaces the whole preference by a container with one atom, whose type is that of the
  // preference itself.
  static void prefer(KMAtomType type, const std::string& value) {
    OwnedContainer preference;
    ASSERT_EQ(KMNewAtomContainer_priv(preference.out()), noErr);
    EXPECT_EQ(KMInsertChild_priv(preference, rootAtom, type, 1, 0, static_cast<std::int32_t>(value.size()),
                                 value.data(), nullptr),
              noErr);
    ASSERT_EQ(SetKinemoPreference_priv(type, preference), noErr);
  }
  Library library_;
};

// A handler for http that measures as soon as it is asked to.
BandwidthTestResult measured;
// Reads seven bytes unchecked, so a data reference must be at least that long. Other addresses get
// no abilities, which leaves them to other handlers.
ComponentResult canUse(Word, Handle dataRef, std::uint32_t* abilities) {
  *abilities = std::string_view(*dataRef, 7) == "http://" ? 0xF : 0;
  return noErr;
}
// Calls the procedure before it returns, so a test needs no waiting for the result. Without a test
// there is nothing to call, and that is no error.
ComponentResult setInfo(Word, OSType, const BandwidthTestParameters* test) {
  return test ? test->procedure(&measured, test->refCon) : OSErr{noErr};
}
ComponentResult compare(Word, Handle, bool* isSame) {
  *isSame = false;
  return noErr;
}
ComponentResult accept(Word, Handle) { return noErr; }
constexpr ComponentOperation operations[] = {
    {DataHCanUseDataRefSelector, receiveCall<canUse>},
    {DataHSetDataRefSelector, receiveCall<accept>},
    {DataHSetInfoSelector, receiveCall<setInfo>},
    {DataHCompareDataRefSelector, receiveCall<compare>},
};

ComponentResult answerConnected(Word, std::int32_t* status) {
  *status = 1;
  return noErr;
}
constexpr ComponentOperation networkOperations[] = {
    {NetworkStatusGetCurrentSelector, receiveCall<answerConnected>}};

}  // namespace

TEST_F(ReferenceMovies, SuitTheUser) {
  const std::string component(atom('rmcd', number(0) + "nonenonenone" + number(0) + number(0) + number(0)));
  const auto rating = [](int level) { return atom('rmcr', number(0) + number(0) + shortNumber(level)); };
  const auto version = [](std::uint32_t least) {
    return atom('rmvc', number(0) + "sysv" + number(least) + number(0) + shortNumber(0));
  };
  // Rates up to the speed come first, the highest leading: 300000 fits a speed of 300000 but not
  // 51200. If none fits, as at 100, the slowest leads. Higher quality wins, and among equals the
  // later one. Language 3 is dropped beside language 0, yet kept beside 4 or -1. A missing
  // component, a rating of 7 or one unmet version among several removes a choice, even if the list
  // ends up empty.
  const struct {
    std::string choices;
    std::uint32_t speed;
    const char* sorted;
  } cases[] = {
      {choice('a', rate(28000)) + choice('b', rate(300000)), 51200, "ab"},
      {choice('a', rate(28000)) + choice('b', rate(300000)), 300000, "ba"},
      {choice('a', rate(300000)) + choice('b', rate(28000)), 100, "ba"},
      {choice('a', quality(1)) + choice('b', quality(3)) + choice('c', quality(2)), 51200, "bca"},
      {choice('a', "") + choice('b', ""), 51200, "ba"},
      {choice('a', language(3)) + choice('b', language(0)) + choice('c', language(-1)), 51200, "cb"},
      {choice('a', language(3)) + choice('b', language(4)), 51200, "ba"},
      {choice('a', component), 51200, ""},
      {choice('a', component) + choice('b', language(3)) + choice('c', language(-1)), 51200, "cb"},
      {choice('a', version(0xFFFFFFFF) + version(1)) + choice('b', version(1)), 51200, "b"},
      {choice('a', rating(7)) + choice('b', rating(6)), 51200, "b"},
      {choice('a', atom('rmcs', number(0) + shortNumber(100))) + choice('b', ""), 51200, "ba"},
  };
  for (const auto& one : cases) {
    const Listed listed(one.choices);
    ASSERT_EQ(listed.error, noErr);
    // The difference of the addresses is the row's index, which needs one to be a reference and
    // not a copy.
    EXPECT_EQ(listed.sorted(one.speed), one.sorted) << &one - cases;
  }
}

TEST_F(ReferenceMovies, SuitTheNetwork) {
  // The count is given apart from the entries, as the atom stores both.
  const auto statuses = [](std::uint32_t count, const std::string& all) {
    return atom('rnet', number(0) + number(count) + all);
  };
  const Listed listed(choice('a', statuses(2, number(0) + number(1))) + choice('b', statuses(1, number(0))) +
                      choice('c', statuses(0, "")) + choice('d', ""));
  removeNetworkStatus();
  EXPECT_EQ(listed.sorted(51200), "dcba") << "nobody knows the status";
  const Component network = RegisterComponent({{'nets', 'nets', 'test'}, 1, "", networkOperations, {}});
  // The status is 1 now: a lists it and d asks for nothing, while b lists only 0 and c has an
  // empty list, which nothing matches.
  EXPECT_EQ(listed.sorted(51200), "da");
  UnregisterComponent(network);
}

TEST_F(ReferenceMovies, AreReadOnlyWhenTheyAreWhole) {
  // In turn: an empty choice, a rate cut short, a choice without an address, an address without
  // its fields, a size of 50 with four bytes behind it, and a count too large for its atom. Times
  // four, 0x40000001 wraps to 4 in 32 bits, just the size of the one entry there, so a check by
  // that product would let it pass.
  for (const std::string& damaged : {atom('rmda'), choice('a', atom('rmdr', "123")), atom('rmda', rate(1)),
                                     atom('rmda', atom('rdrf', "url ")),
                                     atom('rmda', atom('rdrf', number(0) + "url " + number(50) + "http")),
                                     choice('a', atom('rnet', number(0) + number(0x40000001) + number(1)))}) {
    const Listed listed(damaged);
    EXPECT_NE(listed.error, noErr);
    EXPECT_EQ(listed.list, nullptr);
  }
  // Eight zero bytes contain no list of choices, which has an error of its own.
  OwnedHandle other(QRMemNewHandleClear(8));
  KMAtomContainer choices = nullptr;
  EXPECT_EQ(KMParseReferenceAtom(other, &choices), noMovieFound);
}

// Each step adds a source that wins over those before it, so their order matters. The cache and
// 'fsbw' count in hundreds, 400 giving 40000 and 300 giving 30000; with 'acsd' at 0 the answer is
// 51200 despite both.
TEST_F(ReferenceMovies, KnowTheSpeedOfTheConnection) {
  const Listed listed(choice('a', "") + choice('b', ""));
  removeNetworkStatus();
  EXPECT_EQ(listed.speed(), 5600u) << "nobody knows";
  KMSBandwidthCacheUpdate("a.example", "127.0.0.1", 400);
  EXPECT_EQ(listed.speed(), 40000u);
  prefer('fsbw', number(1) + number(300));
  EXPECT_EQ(listed.speed(), 30000u);
  prefer('acsd', number(0));
  EXPECT_EQ(listed.speed(), 51200u);
}

TEST_F(ReferenceMovies, PlayTheirBestFromADisk) {
  const auto refer = [](OSType type, std::string place, std::uint32_t bytes) {
    // The closing zero is part of the size here, unlike in choice.
    place += '\0';
    const auto size = static_cast<std::uint32_t>(place.size());
    return atom('rmda', atom('rdrf', number(0) + number(type) + number(size) + place) + rate(bytes));
  };
  const std::string atServer =
      refer('url ', "http://a.example/", 300000) + refer('url ', "http://b.example/", 9000);
  // The connection gives 30000. A list on a disk raises that to the rate of its best local movie,
  // 200000, but a local rate of 1000 does not lower it. The server's 300000 does not count as
  // local, nor does an alias in a list that came from a server.
  const struct {
    const char* place;
    std::string choices;
    std::uint32_t speed;
  } cases[] = {
      {"file:///films/list.mov", refer('url ', "small.mov", 1000) + refer('url ', "large.mov", 200000),
       200000},
      {"file:///films/list.mov", refer('alis', "large", 200000) + atServer, 200000},
      {"file:///films/list.mov", refer('url ', "small.mov", 1000) + atServer, 30000},
      {"http://c.example/list.mov", refer('alis', "large", 200000) + atServer, 30000},
  };
  prefer('fsbw', number(1) + number(300));
  for (const auto& each : cases) {
    const Listed listed(each.choices);
    ASSERT_EQ(listed.error, noErr);
    EXPECT_EQ(listed.speed(each.place), each.speed) << &each - cases;
  }
}

TEST_F(ReferenceMovies, GoOnWithABetterOneOnceTheConnectionIsMeasured) {
  const Component handler = RegisterComponent({{'dhlr', 'url ', 'test'}, 1, "", operations, {}});
  // The small amount leaves the movie at a, the slowest. The large one is kept as 8000 below, or
  // 800000 by the cache's scale of hundreds, which is enough for the 200000 of b.
  for (const std::uint32_t received : {1000u, 1000000u}) {
    Movie movie = NewMovie(0);
    Listed listed(choice('a', rate(1000)) + choice('b', rate(200000)));
    measured = {0x7F000001, received, 1000};
    Handle dataRef = nullptr;
    // 23 bytes take in the address, its zero, "more" and the literal's own zero, so the address
    // ends before the handle does.
    QRMemPtrToHand("http://a.example/\0more", &dataRef, 23);
    ASSERT_EQ(KMBandwidthTestPreMovieCreate(nullptr, movie, listed.list, &dataRef), noErr);
    // Otherwise the destructor of listed would dispose of it a second time.
    listed.list = nullptr;  // taken over
    EXPECT_STREQ(*dataRef, received == 1000 ? "http://a.example/" : "http://b.example/");
    QRMemDisposeHandle(dataRef);
    DisposeMovie(movie);
  }
  std::int32_t kept = 0;
  KMSBandwidthCacheLookup("b.example", &kept);
  EXPECT_EQ(kept, 8000);

  // One movie is no choice.
  Movie movie = NewMovie(0);
  Listed single(choice('a', rate(1000)));
  OwnedHandle dataRef;
  QRMemPtrToHand("http://a.example/", dataRef.out(), 18);
  Handle same = dataRef;
  // The refused list stays with the caller, so single keeps its pointer and disposes of it as
  // usual.
  EXPECT_EQ(KMBandwidthTestPreMovieCreate(nullptr, movie, single.list, &same), noConductor);
  DisposeMovie(movie);
  // Later tests must not find this handler, which answers for http without any network.
  UnregisterComponent(handler);
}
