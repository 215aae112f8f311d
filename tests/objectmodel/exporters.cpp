// Exporters and images, which are objects with a component behind them.
#include <algorithm>
#include <filesystem>
#include <utility>

#include "foundation/atoms.h"
#include "host/events.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/testing/input.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/object_messages.h"
#include "kinemo/object_navigation.h"
#include "kinemo/progress.h"
#include "movie/records.h"
#include "objectmodel/exporters/export_components.h"
#include "tests/editing/film.h"
#include "tests/objectmodel/described.h"
#include "tests/objectmodel/movie_object.h"
#include "tests/objectmodel/objects.h"
#include "tests/support/host_folder.h"

namespace {

// An exporter that writes down what it is told.
struct Told {
  // Gets one entry for each export that reaches the component, such as "movie 100+600 ", so an
  // empty log proves that a request was refused earlier.
  std::string log;
  MovieProgressUPP progress;
  Word progressRefCon;
  std::string settings;
} told;

// The entry is written before progress is reported, so an export that is stopped halfway is in the
// log as well. The three reports are the start, a quarter and the whole, as 0x4000 is 0.25 and
// 0x10000 is 1 in Fixed. The first error ends the export and becomes its result.
OSErr exportMovie(Word, Word, Word, Movie, Track track, TimeValue start, TimeValue duration) {
  told.log += (track ? "track " : "movie ") + std::to_string(start) + "+" + std::to_string(duration) + " ";
  for (const auto& [message, done] : {std::pair{0, 0}, {1, 0x4000}, {2, 0x10000}}) {
    const OSErr error =
        told.progress(nullptr, static_cast<std::int16_t>(message), 1, done, told.progressRefCon);
    if (error != noErr) return error;
  }
  return noErr;
}
OSErr setProgress(Word, MovieProgressUPP procedure, Word refCon) {
  told.progress = procedure;
  told.progressRefCon = refCon;
  return noErr;
}
// Copies eight characters, without the terminating zero. setSettings therefore takes the length
// from the handle.
OSErr getSettings(Word, KMAtomContainer* settings) { return QRMemPtrToHand("settings", settings, 8); }
OSErr setSettings(Word, KMAtomContainer settings) {
  told.settings.assign(*settings, static_cast<std::size_t>(QRMemGetHandleSize(settings)));
  return noErr;
}
OSErr getExtension(Word, OSType* extension) {
  *extension = 'tx  ';
  return noErr;
}

constexpr ComponentOperation exporterOperations[] = {
    {MovieExportToDataRefSelector, receiveCall<exportMovie>},
    {MovieExportSetProgressProcSelector, receiveCall<setProgress>},
    {MovieExportGetSettingsAsAtomContainerSelector, receiveCall<getSettings>},
    {MovieExportSetSettingsFromAtomContainerSelector, receiveCall<setSettings>},
    {MovieExportGetFileNameExtensionSelector, receiveCall<getExtension>}};

// The slash that begins the host path becomes the colon behind the volume: "/tmp/out.test" turns
// into "Halden:tmp:out.test".
std::string pathOf(const char* name) {
  std::string path = "Halden" + (scratchFolder() / name).string();
  std::replace(path.begin(), path.end(), '/', ':');
  return path;
}

// Registers two exporters that share the operations above, the second one for sound, and makes an
// exporter object on the first. What they were told is global, so it is cleared before each test.
class Exporters : public MovieObjects {
 protected:
  Exporters()
      : component_(
            RegisterComponent({{'spit', 'test', 0, 0x10, 0}, 1, "Test Export", exporterOperations, {}})),
        ofSound_(RegisterComponent(
            {{'spit', 'tsnd', 'none', 0x10, 0}, 1, "Sound Export", exporterOperations, {}})) {
    told = {};
    (*movie)->duration = 6000;
    exporter = make('nam1');
  }
  ~Exporters() override {
    // The object goes first, while the component behind it is still registered.
    remove(exporter);
    UnregisterComponent(component_);
    UnregisterComponent(ofSound_);
  }

  static KMObjectToken make(OSType nameParameter) {
    // The new object is asked for by a message to the root, and its token comes back as a
    // parameter of that same message. That is why the message is built and kept here instead of
    // using KMSendToObject.
    Owned<ComponentMessage> message;
    const OSType child = 'expt';
    // The size 12 counts eleven characters and the terminating zero. The name is in lower case and
    // the registered one is not, and the tests rely on it being found all the same.
    const ComponentMsgParam parameters[] = {{'clas', 'code', 4, 0, &child},
                                            {nameParameter, 'cstr', 12, 0, "test export"}};
    KMCreateMessage(message.out(), 0, nullptr, 'kids', 'brth', parameters, 2, 0);
    EXPECT_EQ(KMSendMessageToObject(message, rootObject, 0), noErr);
    KMObjectToken made{};
    GetNamedComponentMessageParameter(message, 0, 'rslt', 'mobj', sizeof made, &made, nullptr, nullptr, 0);
    return made;
  }
  static void remove(KMObjectToken made) {
    const ComponentMsgParam parameter{'reft', 'mobj', sizeof made, 0, &made};
    EXPECT_EQ(KMSendToObject(rootObject, 0, nullptr, 'kids', 'deth', &parameter, 1, 0), noErr);
  }

  template <typename T>
  OSErr set(OSType property, OSType type, const T& value) {
    // The size comes from T, so the value must have the very width that the type code stands for:
    // an int for 'long', a bool for 'bool'.
    return KMSetObjectProperty(exporter, 'expt', property, type, &value, sizeof value, 0, nullptr, 0);
  }
  std::string get(OSType property) {
    char text[64] = "";
    KMGetObjectProperty(exporter, 'expt', property, 'cstr', text, sizeof text, nullptr, nullptr, 0);
    return text;
  }
  OSErr run() { return KMSendToObject(exporter, 0, nullptr, 'cmd ', 'expt', nullptr, 0, 0); }

  KMObjectToken exporter{};

 private:
  Component component_, ofSound_;
};

}  // namespace

TEST_F(Exporters, ExportASegmentAndTellHowFarTheyAre) {
  EXPECT_EQ(get('type'), "test");
  // The file is asked for first and the source after it, hence fnfErr here and noMovieFound once a
  // file is set.
  EXPECT_EQ(run(), fnfErr);
  const std::string path = pathOf("out.test");
  EXPECT_EQ(KMSetObjectProperty(exporter, 'expt', 'file', 'cstr', path.c_str(),
                                static_cast<std::uint32_t>(path.size() + 1), 0, nullptr, 0),
            noErr);
  EXPECT_EQ(get('file'), path);
  EXPECT_EQ(run(), noMovieFound);
  EXPECT_EQ(set('sorc', 'mobj', token), noErr);
  EXPECT_EQ(set('sorc', 'mobj', rootObject), paramErr);
  EXPECT_EQ(get('sorc'), std::to_string(static_cast<int>(token)));
  EXPECT_EQ(get('endt'), "6000");
  EXPECT_EQ(KMSetObjectProperty(exporter, 'expt', 'file', 'cstr', "out.test", 9, 0, nullptr, 0), noErr);
  EXPECT_EQ(run(), fnfErr) << "nobody knows in which folder";
  KMSetObjectProperty(exporter, 'expt', 'file', 'cstr', path.c_str(),
                      static_cast<std::uint32_t>(path.size() + 1), 0, nullptr, 0);
  set('strt', 'long', 100);
  set('endt', 'long', 600);
  const WatchingHandler handler("part", exporter, handlesCapture, 'prgs');
  EXPECT_EQ(run(), noErr);
  // 'endt' is the length of the segment and not its end: 100 and 600 arrive as 100+600.
  EXPECT_EQ(told.log, "movie 100+600 ");
  // The component reports three times, but only one 'prgs' message comes of it.
  EXPECT_EQ(takeLog(), "part4 ");
  told.log.clear();
  set('endt', 'long', -1);
  EXPECT_EQ(run(), noErr);
  // A length of -1 stands for the rest of the movie: 6000 - 100 = 5900.
  EXPECT_EQ(told.log, "movie 100+5900 ");
  takeLog();

  // Times with a scale of their own, and a path as everybody writes it.
  told.log.clear();
  // One unit at a scale of one per second. It is converted to the movie's scale, so 'strt' reads
  // back as the number of the movie's units in a second.
  const TimeRecord oneSecond{1, 1, nullptr};
  const std::string plain = (scratchFolder() / "out.test").string();
  KMSetObjectProperty(exporter, 'expt', 'file', 'cstr', plain.c_str(),
                      static_cast<std::uint32_t>(plain.size() + 1), 0, nullptr, 0);
  set('strt', 'trcd', oneSecond);
  set('endt', 'trcd', oneSecond);
  EXPECT_EQ(get('strt'), std::to_string(GetMovieTimeScale(movie)));
  EXPECT_EQ(run(), noErr);
  EXPECT_EQ(told.log, "movie " + get('strt') + '+' + get('endt') + ' ');
  takeLog();

  // Nothing, which must not take the place of the file.
  told.log.clear();
  // In turn: a start at the end, with nothing left; a start past the end; a length of 0; a start
  // before 0. Each is refused before the component is called, so the log stays empty.
  for (const auto& [start, length] : {std::pair{6000, -1}, {7000, 600}, {100, 0}, {-5, 300}}) {
    set('strt', 'long', start);
    set('endt', 'long', length);
    EXPECT_EQ(run(), noSampleAtTime) << start << "+" << length;
  }
  EXPECT_EQ(told.log, "");
  set('strt', 'long', 0);
  set('endt', 'long', -1);

  // Whoever hears of the progress can stop it.
  WatchingHandler stopper("stop", exporter, handlesCapture, 'prgs');
  // This answer travels back through the progress procedure to exportMovie, which returns it, and
  // so it becomes the result of the command.
  stopper.result = userCanceledErr;
  EXPECT_EQ(run(), userCanceledErr);
  takeLog();
  stopper.result = noErr;

  // A second export would take the progress of the one that runs.
  static KMObjectToken running;
  static OSErr second;
  running = exporter;
  // Asks for a second export from inside the progress of the first. That one is refused, and the
  // first runs to its end, so the log has a single entry.
  stopper.action = [](ComponentMessage) -> OSErr {
    second = KMSendToObject(running, 0, nullptr, 'cmd ', 'expt', nullptr, 0, 0);
    return noErr;
  };
  told.log.clear();
  EXPECT_EQ(run(), noErr);
  EXPECT_EQ(second, notPossibleNow);
  EXPECT_EQ(told.log, "movie 0+6000 ");
  takeLog();
}

TEST_F(Exporters, LetTheUserChooseTheFile) {
  const auto showDialog = [&](const char* name = "asked.test") {
    const std::string path = pathOf(name);
    const ComponentMsgParam parameter{'file', 'cstr', static_cast<std::uint32_t>(path.size() + 1), 0,
                                      path.c_str()};
    return KMSendToObject(exporter, 0, nullptr, 'cmd ', 'shoe', &parameter, 1, 0);
  };
  // The missing source is noticed before the user is asked. With a movie but no input waiting, the
  // dialog counts as canceled.
  EXPECT_EQ(showDialog(), noMovieFound);
  EXPECT_EQ(set('sorc', 'mobj', token), noErr);
  EXPECT_EQ(showDialog(), userCanceledErr) << "nobody is there";
  EXPECT_EQ(showDialog("nowhere/asked.test"), fnfErr);
  InputScript user;
  user.type(keyReturn, '\r');
  EXPECT_EQ(showDialog(), noErr);
  EXPECT_EQ(told.log, "movie 0+6000 ");

  // Without a window for the progress the movie's own procedure hears of it, also for a part of the movie.
  const auto count = [](Movie, std::int16_t, std::int16_t, Fixed, Word calls) -> OSErr {
    return ++*calls.to<int*>(), noErr;
  };
  int calls = 0;
  SetMovieProgressProc(movie, count, &calls);
  set('strt', 'long', 100);
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  EXPECT_EQ(showDialog(), noErr);
  EXPECT_EQ(calls, 0);
  set('dlog', 'bool', false);
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  EXPECT_EQ(showDialog(), noErr);
  // Until 'dlog' is turned off the movie's procedure hears nothing. Now it is called once for each
  // of the three reports that exportMovie makes.
  EXPECT_EQ(calls, 3);
}

TEST_F(Exporters, KeepTheirSettings) {
  MRDictionaryRef settings = nullptr;
  ASSERT_EQ(
      KMGetObjectProperty(exporter, 'expt', 'setn', 'mrdr', &settings, sizeof settings, nullptr, nullptr, 0),
      noErr);
  EXPECT_TRUE(MREqual(MRDictionaryGetValue(settings, MRLiteral("Format")), MRLiteral("test")));
  // The dictionary was made from the component's eight bytes, and giving it back has to yield the
  // same eight. It is released only after this, as it is still needed here.
  EXPECT_EQ(KMSetObjectProperty(exporter, 'expt', 'setn', 'mrdr', &settings, sizeof settings,
                                coreObjectParameter, nullptr, 0),
            noErr);
  EXPECT_EQ(told.settings, "settings");
  MRRelease(settings);
  expectPropertiesAsDescribed(exporter);
}

TEST_F(Exporters, AreChosenByWhatTheyCanExport) {
  EXPECT_EQ(set('type', 'code', OSType{'what'}), noHandlerFound);
  EXPECT_EQ(get('nam1'), "Test Export");
  // make runs before exchange hands out the old token, so the new exporter exists before the old
  // one is removed, and the destructor finds one that it can remove.
  remove(std::exchange(exporter, make('name')));
  EXPECT_EQ(get('nam1'), "Test Export") << "with the parameter that the interface description has";
  MRDictionaryRef list = nullptr;
  ASSERT_EQ(KMBuildListOfExportComponents(nullptr, nullptr, 0, listsComponents, &list), noErr);
  const auto* entry = static_cast<MRDictionaryRef>(MRDictionaryGetValue(list, MRLiteral("Test Export")));
  ASSERT_TRUE(entry);
  EXPECT_TRUE(MREqual(MRDictionaryGetValue(entry, MRLiteral("DefaultFileNameExtension")), MRLiteral("tx")));
  EXPECT_TRUE(MRDictionaryGetValue(entry, MRLiteral("Component")));
  EXPECT_TRUE(MRDictionaryGetValue(list, MRLiteral("Sound Export")));
  MRRelease(list);
  // Given a movie, the list leaves out what cannot export it. Without one, as above, both
  // exporters were in it.
  ASSERT_EQ(KMBuildListOfExportComponents(movie, nullptr, 0, 0, &list), noErr);
  EXPECT_TRUE(MRDictionaryGetValue(list, MRLiteral("Test Export")));
  EXPECT_FALSE(MRDictionaryGetValue(list, MRLiteral("Sound Export"))) << "the movie has no such track";
  MRRelease(list);
}

// An audiobook can have texts that are off.
TEST(PictureExporters, NeedSomethingThatIsSeen) {
  // It has no operations, so the answer below cannot come from the component itself.
  const Component component = RegisterComponent({{'grex', 'test', 0, 0, 0}, 1, "Picture Export", {}, {}});
  const Film film("rgb");
  const Track track = GetMovieIndTrack(film, 1);
  for (const bool isOn : {true, false}) {
    SetTrackEnabled(track, isOn);
    // Starts as the opposite of the expected answer, so a call that does not set it fails the
    // test.
    bool can = !isOn;
    EXPECT_EQ(CanExportFromMovie(component, film, nullptr, &can), noErr);
    EXPECT_EQ(can, isOn);
  }
  UnregisterComponent(component);
}

TEST(Images, AreImportersAsObjects) {
  static int drawn;
  drawn = 0;
  // The lambdas are constexpr because they are used as template arguments of receiveCall.
  constexpr auto draw = [](Word) -> ComponentResult { return ++drawn, noErr; };
  // Describes whatever property it is asked for as a readable 'long' of four bytes, and
  // getProperty then answers 42 for it.
  constexpr auto getInfo = [](Word, Word, Word, OSType* type, std::uint32_t* size,
                              std::uint32_t* flags) -> ComponentResult {
    *type = 'long';
    *size = 4;
    *flags = propertyIsReadable;
    return noErr;
  };
  constexpr auto getProperty = [](Word, Word, Word, Word, std::int32_t* value, Word) -> ComponentResult {
    *value = 42;
    return noErr;
  };
  const ComponentOperation operations[] = {{GraphicsImportDrawSelector, receiveCall<draw>},
                                           {KMGetComponentPropertyInfoSelector, receiveCall<getInfo>},
                                           {KMGetComponentPropertySelector, receiveCall<getProperty>}};
  const Component component = RegisterComponent({{'grip', 'test', 0, 0, 0}, 1, "Picture", operations, {}});
  ComponentInstance importer = nullptr;
  ASSERT_EQ(OpenAComponent(component, &importer), noErr);
  KMObjectToken image{}, again{};
  // The image is found first by the open importer and then by the name of its component. Both ways
  // have to lead to one object.
  EXPECT_EQ(KMGetObjectChild(&image, rootObject, 'imag', 0, 'ID  ', importer), noErr);
  EXPECT_EQ(KMGetObjectChild(&again, rootObject, 'imag', 0, 'name', "Picture"), noErr);
  EXPECT_EQ(again, image);
  EXPECT_EQ(KMSendToObject(image, 0, nullptr, 'cmd ', 'draw', nullptr, 0, 0), noErr);
  EXPECT_EQ(drawn, 1);
  std::int32_t width = 0;
  EXPECT_EQ(KMGetObjectProperty(image, 'imag', 'widt', 'long', &width, 4, nullptr, nullptr, 0), noErr);
  EXPECT_EQ(width, 42) << "that is the importer's own";
  expectPropertiesAsDescribed(image);
  CloseComponent(importer);
  UnregisterComponent(component);
}
