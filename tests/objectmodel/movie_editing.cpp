// Editing movies by commands.
#include "host/scrap.h"
#include "kinemo/alternates.h"
#include "kinemo/clipboard.h"
#include "kinemo/object_navigation.h"
#include "tests/editing/film.h"
#include "tests/objectmodel/objects.h"

namespace {

struct Parameter {
  OSType name;
  std::int32_t value;
};

OSErr command(Movie movie, OSType id, const std::vector<Parameter>& parameters = {}, Movie source = nullptr) {
  KMObjectToken token{}, other{};
  KMGetMovieObjectToken(&token, movie);
  std::vector<ComponentMsgParam> all;
  for (const Parameter& p : parameters) all.push_back({p.name, 'long', 4, 0, &p.value});
  if (source) {
    KMGetMovieObjectToken(&other, source);
    all.push_back({'moov', 'mobj', sizeof other, 0, &other});
  }
  return KMSendToObject(token, 0, nullptr, 'cmd ', id, all.data(), static_cast<std::int32_t>(all.size()), 0);
}

}  // namespace

TEST(MovieEditing, InsertsScalesAndClearsSegments) {
  const Film film("rg"), source("bbr");
  SetMovieSelection(source, 10, 20);
  EXPECT_EQ(command(film, 'iseg', {{'itim', 10}}, source), noErr) << "the source's selection";
  EXPECT_EQ(film.plays(), "rbrg");
  EXPECT_EQ(command(film, 'iseg', {{'itim', 0}}), noSuchParameter) << "how much of nothing?";
  EXPECT_EQ(command(film, 'sseg', {{'segs', 0}, {'segd', 10}, {'dura', 20}}), noErr);
  EXPECT_EQ(film.plays(), "rrbrg");
  EXPECT_EQ(command(film, 'cler', {{'sels', 20}, {'sele', 40}}), noErr);
  EXPECT_EQ(film.plays(), "rrg");
  EXPECT_EQ(command(film, 'copy'), -2080) << "only a controller can";
}

TEST(MovieEditing, PutsAPictureOnTheClipboard) {
  const Film film("rg");
  EXPECT_EQ(command(film, 'cfrm', {{'time', 10}}), noErr);
  Size size = 0;
  EXPECT_EQ(GetScrapFlavorSize('PICT', &size), noErr);
  EXPECT_GT(size, 10);
}

TEST(MovieEditing, ChoosesALanguage) {
  Film film("r");
  Track first = GetMovieIndTrack(film, 1), second = film.addTrack("g", 1);
  SetMediaLanguage(GetTrackMedia(first), 0);
  SetMediaLanguage(GetTrackMedia(second), 2);
  SetTrackAlternate(first, second);
  KMObjectToken token{};
  KMGetMovieObjectToken(&token, film);
  const auto choose = [&](std::int32_t language) {
    return KMSetObjectProperty(token, 'nrml', 'lang', 'long', &language, 4, 0, nullptr, 0);
  };
  EXPECT_EQ(choose(2), noErr);
  EXPECT_EQ(film.plays(), "g");
  EXPECT_EQ(choose(0), noErr);
  EXPECT_EQ(film.plays(), "r");
  EXPECT_EQ(choose(7), languageNotInMovie);
}
