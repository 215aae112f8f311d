// Editing movies by commands.
#include <utility>

#include "host/mirel/owned.h"
#include "host/scrap.h"
#include "host/testing/memory.h"
#include "kinemo/alternates.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/clipboard.h"
#include "kinemo/controllers.h"
#include "kinemo/data_references.h"
#include "kinemo/object_navigation.h"
#include "kinemo/opening.h"
#include "kinemo/text_descriptions.h"
#include "kinemo/text_search.h"
#include "kinemo/user_data.h"
#include "objectmodel/core_values.h"
#include "tests/editing/film.h"
#include "tests/objectmodel/described.h"
#include "tests/objectmodel/objects.h"
#include "tests/support/host_folder.h"

namespace {

// An argument of a command, sent as a 'long'.
struct Parameter {
  OSType name;
  std::int32_t value;
};

// Builds the message parameters from the short list and sends them to the movie's object. They
// point into the caller's list and at the local token, which both last until the send returns. A
// source movie travels as its object token under 'moov'.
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

// Each letter of a film lasts 10 units, so the strings can be read as timelines.
TEST(MovieEditing, InsertsScalesAndClearsSegments) {
  const Film film("rg"), source("bbr");
  // Start 10 and duration 20 select "br" out of "bbr", which goes in at 10, between "r" and "g".
  SetMovieSelection(source, 10, 20);
  EXPECT_EQ(command(film, 'iseg', {{'itim', 10}}, source), noErr) << "the source's selection";
  EXPECT_EQ(film.plays(), "rbrg");
  EXPECT_EQ(command(film, 'iseg', {{'itim', 0}}), noSuchParameter) << "how much of nothing?";
  // The first 10 units are stretched to 20, so "r" plays as "rr".
  EXPECT_EQ(command(film, 'sseg', {{'segs', 0}, {'segd', 10}, {'dura', 20}}), noErr);
  EXPECT_EQ(film.plays(), "rrbrg");
  // From 20 to 40 lies the "br" inserted before.
  EXPECT_EQ(command(film, 'cler', {{'sels', 20}, {'sele', 40}}), noErr);
  EXPECT_EQ(film.plays(), "rrg");
  EXPECT_EQ(command(film, 'copy'), -2080) << "only a controller can";
}

// What shows the time, the selection or a button for playing has to follow.
TEST(MovieEditing, TellsWhatElseHasChanged) {
  const Film film("rgbrgb");
  const Rect place{0, 0, 1, 1};
  const ComponentInstance controller = NewMovieController(film, &place, 0);
  MCEnableEditing(controller, true);
  KMObjectToken token{};
  KMGetMovieObjectToken(&token, film);
  // Clearing 10 to 30 will leave 40 of the 60 units, so the movie cannot stay at 50 and the time
  // has to be reported as well.
  SetMovieTimeValue(film, 50);
  SetMovieSelection(film, 10, 20);
  EXPECT_EQ(command(film, 'stop'), noErr);
  // Listening starts only after the preparations, whose own notifications would otherwise be
  // counted with the first command.
  DescribedNotifications all(token);
  // Sends a command and lists each name as often as it was heard. The counts run down to zero
  // through the reference, so the next call starts afresh. Names are grouped, so the result says
  // nothing about the order of arrival.
  const auto heardAfter = [&](OSType id) {
    EXPECT_EQ(command(film, id), noErr);
    std::string names;
    for (auto& [name, count] : all.heard) {
      for (; count > 0; --count) names += name + " ";
    }
    return names;
  };
  EXPECT_EQ(heardAfter('cler'), "DurationChanged MovieEdited MovieSelectionChanged TimeHasChanged ");
  EXPECT_EQ(heardAfter('stpr'), "TimeHasChanged ");
  EXPECT_EQ(heardAfter('rwnd'), "TimeChanged TimeHasChanged ");
  EXPECT_EQ(heardAfter('stpr'), "") << "it is at its beginning";
  EXPECT_EQ(heardAfter('play'), "MovieStarted RateChanged RateHasChanged ");
  // Stepping while the movie plays also pauses it, hence the two further names.
  EXPECT_EQ(heardAfter('stpf'), "MoviePaused RateHasChanged TimeHasChanged ");
  EXPECT_EQ(heardAfter('play'), "MovieStarted RateChanged RateHasChanged ");
  DisposeMovieController(controller);
}

// Scripts set both ends of the selection one after the other.
TEST(MovieEditing, DeletesWhatWasSelected) {
  // Every expectation must hold with and without a controller.
  for (const bool hasController : {false, true}) {
    SCOPED_TRACE(hasController);
    const Film film("rgbrgb");
    const Rect place{0, 0, 1, 1};
    ComponentInstance controller = hasController ? NewMovieController(film, &place, 0) : nullptr;
    if (controller) MCEnableEditing(controller, true);
    KMObjectToken token{};
    KMGetMovieObjectToken(&token, film);
    // Sets a single property of the selection: 'strs' its start, 'ends' its end or 'sdur' its
    // duration.
    const auto select = [&](OSType end, std::int32_t time) {
      return KMSetObjectProperty(token, 'time', end, 'long', &time, sizeof time, 0, nullptr, 0);
    };
    EXPECT_EQ(select('strs', 30), noErr);
    EXPECT_EQ(select('ends', 50), noErr);
    // Takes out 30 to 50, the second "r" and "g".
    EXPECT_EQ(command(film, 'delt'), noErr);
    EXPECT_EQ(film.plays(), "rgbb");
    SetMovieSelection(film, 20, 20);
    // For a moment the end at 10 lies before the start at 20. It has to be remembered until the
    // start follows, so that 0 to 10 is deleted and only the "r" goes.
    EXPECT_EQ(select('ends', 10), noErr);
    EXPECT_EQ(select('strs', 0), noErr);
    EXPECT_EQ(command(film, 'delt'), noErr);
    EXPECT_EQ(film.plays(), "gbb");
    // With both ends given in one command there is nothing to wait for, so the wrong order is an
    // error and the film stays as it is.
    EXPECT_EQ(command(film, 'delt', {{'sels', 20}, {'sele', 10}}), paramErr);
    EXPECT_EQ(command(film, 'delt', {{'sels', 20}}), paramErr) << "the selection ends before";
    EXPECT_EQ(film.plays(), "gbb");
    SetMovieSelection(film, 20, 10);
    // The duration outlasts the change of start that follows: 0 and 20 delete "gb". Had the end
    // stayed where it was, more would have gone.
    EXPECT_EQ(select('sdur', 20), noErr);
    EXPECT_EQ(select('strs', 0), noErr);
    EXPECT_EQ(command(film, 'delt'), noErr);
    EXPECT_EQ(film.plays(), "b") << "as long as was said";

    EXPECT_EQ(select('sdur', 2), noErr);
    // This selection runs from 2 to 8 and overrides the duration of 2 set before. Moving the start
    // to 4 then keeps the end at 8, which leaves 4.
    SetMovieSelection(film, 2, 6);
    EXPECT_EQ(select('strs', 4), noErr);
    TimeValue start = 0, duration = 0;
    GetMovieSelection(film, &start, &duration);
    EXPECT_EQ(duration, 4) << "somebody else has selected since";
    if (controller) DisposeMovieController(controller);
  }
}

TEST(MovieEditing, TakesPlaceInTheStandardController) {
  const Film film("rgb");
  const Rect place{0, 0, 1, 1};
  ComponentInstance controller = NewMovieController(film, &place, 0);
  ASSERT_TRUE(controller);
  MCEnableEditing(controller, true);
  // Selects "g", which the cut moves to the clipboard for the paste further down.
  SetMovieSelection(film, 10, 10);
  EXPECT_EQ(command(film, 'cut_'), noErr);
  EXPECT_EQ(film.plays(), "rb");
  EXPECT_EQ(command(film, 'undo'), noErr);
  EXPECT_EQ(film.plays(), "rgb");
  EXPECT_EQ(command(film, 'undo'), noErr) << "undoes the undoing";
  EXPECT_EQ(film.plays(), "rb");
  // With an empty selection the paste replaces nothing and puts "g" in at 0.
  SetMovieSelection(film, 0, 0);
  EXPECT_EQ(command(film, 'pste'), noErr);
  EXPECT_EQ(film.plays(), "grb");

  // Trimming keeps the selection, here "rb" from 10 to 30, and drops the "g" before it.
  SetMovieSelection(film, 10, 20);
  EXPECT_EQ(command(film, 'trim'), noErr);
  EXPECT_EQ(film.plays(), "rb");
  EXPECT_EQ(command(film, 'trim'), noErr) << "there is no more than the selection";
  SetMovieSelection(film, 0, 0);
  EXPECT_EQ(command(film, 'trim'), paramErr) << "nothing would be left";
  const Film other("gg");
  // The other film lasts 20 but the selection only 10, so it is squeezed to fit and covers just
  // the "b".
  SetMovieSelection(film, 10, 10);
  EXPECT_EQ(command(film, 'adsc', {}, other), noErr);
  EXPECT_EQ(film.plays(), "rg") << "beside what is there, as long as the selection";
  EXPECT_EQ(command(film, 'undo'), noErr);
  // Without scaling the other film keeps its 20 units, although 10 are selected, and covers both
  // letters.
  SetMovieSelection(film, 0, 10);
  EXPECT_EQ(command(film, 'add_', {}, other), noErr);
  EXPECT_EQ(film.plays(), "gg");
  DisposeMovieController(controller);
}

TEST(MovieEditing, FlattensIntoAFile) {
  const Film film("rg");
  const std::string path = scratchFolder() / "flat.mov";
  EXPECT_EQ(command(film, 'flat'), noSuchParameter);
  // Sends a command with the path as its 'file' parameter, for any of the movies below.
  const auto send = [&](Movie movie, OSType id) {
    KMObjectToken token{};
    KMGetMovieObjectToken(&token, movie);
    const ComponentMsgParam file{'file', 'cstr', static_cast<std::uint32_t>(path.size() + 1), 0,
                                 path.c_str()};
    return KMSendToObject(token, 0, nullptr, 'cmd ', id, &file, 1, 0);
  };
  EXPECT_EQ(send(film, 'flat'), noErr);

  // Opens the file afresh. The data reference is released on return, while the movie belongs to
  // the caller, who must dispose of it.
  const auto open = [&] {
    OwnedHandle dataRef;
    OSType type = 0;
    KMNewDataReferenceFromFullPath(path.c_str(), path.size(), posixPathStyle, 0, dataRef.out(), &type);
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, dataRef, type), noErr);
    return movie;
  };
  Movie flat = open(), part = NewMovie(0);
  EXPECT_EQ(GetMovieDuration(flat), 20);
  // With equal time scales, 10 units mean the same length in both movies.
  SetMovieTimeScale(part, GetMovieTimeScale(flat));
  // The part gets the second picture only, and its media still lies in the flattened file.
  EXPECT_EQ(InsertMovieSegment(flat, part, 10, 10, 0), noErr);
  // Flattening writes a new file in place of the old one, and both movies would lose the pictures
  // they play from.
  for (Movie movie : {flat, part}) EXPECT_EQ(send(movie, 'flat'), dupFNErr) << "its pictures lie there";
  EXPECT_EQ(send(part, 'svas'), noErr) << "adds the movie to its pictures";
  // Both are disposed of before the file is opened again, so that what follows is read from the
  // file.
  DisposeMovie(part);
  DisposeMovie(flat);
  flat = open();
  Track track = GetMovieIndTrack(flat, 1);
  ASSERT_TRUE(track);
  // The single sample shows that the file now opens as the part, and not as the whole film with
  // its two pictures.
  EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(track)), 1);
  DisposeMovie(flat);
}

TEST(MovieEditing, PutsAPictureOnTheClipboard) {
  const Film film("rg");
  EXPECT_EQ(command(film, 'cfrm', {{'time', 10}}), noErr);
  Size size = 0;
  EXPECT_EQ(GetScrapFlavorSize('PICT', &size), noErr);
  // A picture starts with 10 bytes for its size and frame, so only more than that can hold any
  // drawing.
  EXPECT_GT(size, 10);
  KMObjectToken token{};
  KMGetMovieObjectToken(&token, film);
  int n = 0;
  // Each round gives MemoryFailure the next higher number, until a round passes in which no
  // failure happened.
  for (bool wasShort = true; wasShort;) {
    OSErr error = noErr;
    {
      // The block ends the failure before the clipboard is looked at, so that it touches the
      // command alone.
      const MemoryFailure failure(++n);
      error = KMSendToObject(token, 0, nullptr, 'cmd ', 'cfrm', nullptr, 0, 0);
      wasShort = failure.happened();
    }
    const bool isThere = GetScrapFlavorSize('PICT', &size) == noErr && size > 10;
    // The command may fail for want of memory, but it must not answer noErr without a picture.
    EXPECT_TRUE(isThere || error != noErr) << n;
  }
}

TEST(MovieEditing, ChoosesALanguage) {
  Film film("r");
  Track first = GetMovieIndTrack(film, 1), second = film.addTrack("g", 1);
  SetMediaLanguage(GetTrackMedia(first), 0);
  SetMediaLanguage(GetTrackMedia(second), 2);
  // As alternates of each other, only one of the two tracks plays, and the language decides which.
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
  // Neither track has language 7.
  EXPECT_EQ(choose(7), languageNotInMovie);
  // The name works like the number 2; the size of 7 is six letters and the closing zero.
  EXPECT_EQ(KMSetObjectProperty(token, 'nrml', 'lang', 'cstr', "german", 7, 0, nullptr, 0), noErr);
  EXPECT_EQ(film.plays(), "g");
}

// Chapters, tracks and movies have names in every language.
TEST(MovieEditing, FindsWhatHasANameInAnotherScript) {
  const PictureMovie movie;
  const MemoryTrack titles(movie, 'text', {0, 0, 10, 50}), video(movie, 'vide', {0, 0, 1, 3});
  // As long as the two titles of 100 together.
  video.add({red}, 200);
  const std::string names[] = {"Начало", "Café"};
  for (const std::string& name : names) {
    const OwnedHandle description(QRMemNewHandleClear(sizeof(TextDescription)));
    auto& record = *reinterpret_cast<TextDescription*>(*Handle{description});
    record.size = sizeof record;
    // A text sample begins with its length in two bytes, high byte first. The high byte is fixed
    // at zero, so a name may have up to 255 bytes.
    titles.add(description, std::string{'\0', static_cast<char>(name.size())} + name, 100);
  }
  // This reference makes the text track the list of chapters for the video.
  AddTrackReference(video, titles, 'chap', nullptr);
  const std::string trackName = "Дорожка";
  // The name is stored by its length, without a closing zero.
  SetUserDataItem(GetTrackUserData(video), trackName.data(), static_cast<std::int32_t>(trackName.size()),
                  'name', 1);
  const Rect place{0, 0, 20, 100};
  ComponentInstance controller = NewMovieController(movie, &place, 0);
  KMObjectToken token{}, child{}, its{};
  KMGetMovieObjectToken(&token, movie);
  MRArrayRef chapters = nullptr;
  EXPECT_EQ(
      KMGetObjectProperty(token, 'chap', 'clst', 'mrar', &chapters, sizeof chapters, nullptr, nullptr, 0),
      noErr);
  ASSERT_TRUE(chapters);
  EXPECT_EQ(MRArrayGetCount(chapters), 2);
  // The array handed out by the property is the caller's to release.
  MRRelease(chapters);

  OSType nameParameter = 'nam1';
  // Returns the time the movie has gone to, or the error. The two cannot be confused, since times
  // start at 0 and the errors expected here are negative.
  const auto goTo = [&](const std::string& name) {
    const Owned<MRStringRef> string = coreString(name, encodingUTF8);
    MRStringRef text = string;
    const ComponentMsgParam parameter{nameParameter, 'mrst', sizeof text, coreObjectParameter, &text};
    const OSErr error = KMSendToObject(token, 0, nullptr, 'cmd ', 'goch', &parameter, 1, 0);
    return error != noErr ? error : GetMovieTime(movie, nullptr);
  };
  // Upper and lower case do not matter, for accented Latin letters or, in the next line, for
  // Cyrillic ones.
  EXPECT_EQ(goTo("café"), 100);
  EXPECT_EQ(goTo("начало"), 0);
  EXPECT_EQ(goTo("Конец"), paramErr);
  nameParameter = 'name';  // as the interface description has it
  EXPECT_EQ(goTo("café"), 100);

  // Looks for a child of the given class by its name and leaves its token in child. The message is
  // made by hand because the answer comes back in it, as 'rslt'.
  const auto find = [&](OSType childClass, const std::string& name) {
    const Owned<MRStringRef> string = coreString(name, encodingUTF8);
    MRStringRef text = string;
    const ComponentMsgParam parameters[] = {{'clas', 'code', 4, 0, &childClass},
                                            {'valu', 'mrst', sizeof text, coreObjectParameter, &text}};
    Owned<ComponentMessage> message;
    KMCreateMessage(message.out(), 0, nullptr, 'kids', 'name', parameters, 2, 0);
    const OSErr error = KMSendMessageToObject(message, token, 0);
    GetNamedComponentMessageParameter(message, 0, 'rslt', 'mobj', sizeof child, &child, nullptr, nullptr, 0);
    return error;
  };
  EXPECT_EQ(find('trak', trackName), noErr);
  // The video track was added second, and indexes count from 1.
  KMGetObjectChild(&its, token, 'trak', 0, 'indx', 2);
  EXPECT_EQ(child, its);
  std::uint32_t chapterTracks = 0;
  EXPECT_EQ(KMGetObjectChildCount(&chapterTracks, token, 'trak', 'chap'), noErr);
  EXPECT_EQ(chapterTracks, 1u) << "wherever it lies";
  EXPECT_EQ(find('chap', names[0]), noErr);
  MRStringRef name = nullptr;
  EXPECT_EQ(KMGetObjectProperty(child, 'nrml', 'name', 'mrst', &name, sizeof name, nullptr, nullptr, 0),
            noErr);
  EXPECT_TRUE(name && MREqual(name, coreString(names[0], encodingUTF8).get()));
  if (name) MRRelease(name);
  DisposeMovieController(controller);
}

TEST(MovieEditing, HearsFromTheStandardControllerWhatChanges) {
  const PictureMovie movie;
  const MemoryTrack video(movie, 'vide', {0, 0, 1, 3}), titles(movie, 'text', {0, 0, 10, 50});
  video.add({red}, 300);
  const auto addTitle = [&](const std::string& name) {
    const OwnedHandle description(QRMemNewHandleClear(sizeof(TextDescription)));
    auto& record = *reinterpret_cast<TextDescription*>(*Handle{description});
    record.size = sizeof record;
    titles.add(description, std::string{'\0', static_cast<char>(name.size())} + name, 100);
  };
  addTitle("One");
  addTitle("Two");
  AddTrackReference(video, titles, 'chap', nullptr);
  const Rect place{0, 0, 20, 100};
  ComponentInstance controller = NewMovieController(movie, &place, 0);
  // Static, so that the listener can reach it without a capture and still be a plain function.
  static std::string heard;
  // Writes down the number of each action except idling, which would fill the log, and for a
  // change of chapter also the chapter.
  const MCActionNotificationUPP listen = [](Word, Word action, Word parameter, Word, Word, Word) {
    const auto number = action.to<std::int32_t>();
    if (number != controllerIdle) heard += std::to_string(number);
    if (number == controllerChapterChanged) heard += ":" + std::to_string(parameter.to<std::int32_t>());
    if (number != controllerIdle) heard += " ";
    return ComponentResult{0};
  };
  ControllerNotification notification{0, listen, 0, ControllerNotification::after};
  MCDoAction(controller, controllerAddNotification, &notification);
  // Lets the controller idle once and returns what was heard, emptying the log for the next step.
  const auto afterIdling = [&] {
    MCIdle(controller);
    return std::exchange(heard, "");
  };
  EXPECT_EQ(afterIdling(), "") << "all is as it was";
  SetMovieTimeValue(movie, 150);
  // 150 lies in the second title, which lasts from 100 to 200, and chapters count from 1.
  EXPECT_EQ(afterIdling(), "102:2 ");
  MCEnableEditing(controller, true);
  EXPECT_EQ(std::exchange(heard, ""), "101 ") << "at once, since a film that rests may not idle";
  addTitle("Three");
  // The title was added behind the controller's back, so it has to be told of the edit.
  MCDoAction(controller, controllerMovieEdited, nullptr);
  // Drops what the action itself caused, so that only the result of idling is compared.
  heard.clear();
  EXPECT_EQ(afterIdling(), "99 ");
  const ControllerTimeAndRate start{0, 0};
  MCDoAction(controller, controllerGoToTimeAndPlay, &start);
  EXPECT_EQ(std::exchange(heard, ""), "12 8 79 ");
  DisposeMovieController(controller);
}

TEST(MovieEditing, FindsText) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'text', Rect{0, 0, 10, 50}, 0);
  for (const std::string text : {"one fish", "red fish", "Привет, рыба"}) {
    const OwnedHandle description(QRMemNewHandleClear(sizeof(TextDescription)));
    auto& record = *reinterpret_cast<TextDescription*>(*Handle{description});
    record.size = sizeof record;
    // The length counts bytes, not letters: "Привет, рыба" has 12 characters but 22 bytes in
    // UTF-8.
    track.add(description, std::string{'\0', static_cast<char>(text.size())} + text, 100);
  }
  KMObjectToken token{}, its{}, found{};
  KMGetMovieObjectToken(&token, movie);
  KMGetObjectChild(&its, token, 'trak', 0, 'indx', 1);
  // Returns the error, or the number that the command left in the message under the given name.
  // The track it found goes into found.
  const auto find = [&](const char* text, OSType place, bool isBackward = false) {
    const ComponentMsgParam parameters[] = {
        {'data', 'cstr', static_cast<std::uint32_t>(std::strlen(text) + 1), 0, text},
        {'revr', 'bool', sizeof isBackward, 0, &isBackward}};
    Owned<ComponentMessage> message;
    KMCreateMessage(message.out(), 0, nullptr, 'cmd ', 'find', parameters, 2, 0);
    const OSErr error = KMSendMessageToObject(message, token, 0);
    std::int32_t number = 0;
    GetNamedComponentMessageParameter(message, 0, place, 'long', 4, &number, nullptr, nullptr, 0);
    GetNamedComponentMessageParameter(message, 0, 'trak', 'mobj', 4, &found, nullptr, nullptr, 0);
    return error != noErr ? error : number;
  };
  EXPECT_EQ(find("red", 'strt'), 100);
  EXPECT_EQ(found, its);
  SetMovieTimeValue(movie, 250);
  // The third text has no "fish" in Latin letters, so the nearest one backwards is in "red fish",
  // which starts at 100.
  EXPECT_EQ(find("fish", 'strt', true), 100)
      << "where the next search goes on, and not where the movie stands";
  SetMovieTimeValue(movie, 0);
  // Four characters, "one ", come before the word in the first text.
  EXPECT_EQ(find("fish", 'offs'), 4);
  EXPECT_EQ(find("blue", 'strt'), textNotFound);
  const Owned<MRStringRef> fish = coreString("рыба", encodingUTF8);
  MRStringRef wanted = fish;
  const ComponentMsgParam data{'data', 'mrst', sizeof wanted, coreObjectParameter, &wanted};
  EXPECT_EQ(KMSendToObject(token, 0, nullptr, 'cmd ', 'find', &data, 1, 0), noErr);
  // The search also moves the movie, here to the start of the third text.
  EXPECT_EQ(GetMovieTime(movie, nullptr), 200);
}
