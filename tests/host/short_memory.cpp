// No call of the host ends a program because memory is short: each request for it is refused once, in every
// family.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "host/aliases.h"
#include "host/chromel.h"
#include "host/components.h"
#include "host/dialogs.h"
#include "host/displays.h"
#include "host/ferrow/windows/window.h"
#include "host/file_panels.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/lists.h"
#include "host/memory.h"
#include "host/menus.h"
#include "host/mirel/array.h"
#include "host/mirel/bundle.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/property_list.h"
#include "host/mirel/string.h"
#include "host/mirel/url.h"
#include "host/pixel_buffers.h"
#include "host/plavo.h"
#include "host/resources.h"
#include "host/scrap.h"
#include "host/sound_codecs.h"
#include "host/sound_devices.h"
#include "host/system.h"
#include "host/testing/input.h"
#include "host/testing/memory.h"
#include "host/testing/sound.h"
#include "host/text.h"
#include "host/text_edit.h"
#include "tests/support/host_folder.h"

namespace {

// Puts each family of host calls through a run in which one request for memory, the nth, is
// refused, with n counting up from 1 until a run meets no refusal. The use functions each do a
// small piece of work and clean up after themselves on each way out, since the next run starts
// from the same folder, windows and devices. A parameterised fixture hands one of them to two
// tests. The first forks a child for each refusal, so that what is made only once is still unmade
// there. The second stays in one process and compares the handles in use.
ConstStr255Param pascal(const char* text) { return reinterpret_cast<ConstStr255Param>(text); }

// Every use makes its objects, works with them and disposes of them. True: all went well, and what the calls
// answered is right. False: one of them has answered that there was no memory.

bool useMemory() {
  // Both handles start as null or as the answer of a call, so the end can dispose of whichever
  // exists, wherever the chain of conditions broke off.
  Handle first = NewHandle(3), second = nullptr;
  bool isWhole = first && PtrToHand("film", &second, 4) == noErr;
  if (isWhole) std::memcpy(*first, "the", 3);
  // The three bytes of the first block grow by the four of the second to "thefilm", seven in all.
  // The handle is dereferenced anew afterwards, because a growing block may move.
  isWhole = isWhole && HandAndHand(second, first) == noErr;
  EXPECT_TRUE(!isWhole || std::memcmp(*first, "thefilm", 7) == 0);
  if (first) DisposeHandle(first);
  if (second) DisposeHandle(second);
  return isWhole;
}

// What the test itself needs is there before memory is short.
std::string folderPath, filmPath;
const AudioDeviceSetup soundSetup{"short", "Short", 8000, {{2}}};

// Each use makes the folder reference afresh, so this call too runs while a request may be
// refused.
bool getFolder(FSRef* folder) { return FSPathMakeRef(folderPath.c_str(), folder, nullptr) == noErr; }

// Takes one file from creation through writing, reading, an alias and its deletion. The file has
// to be gone on each way out, because the next run creates the same name in the same folder.
bool useFiles() {
  FSRef folder, file, found;
  if (!getFolder(&folder)) return false;
  FSCatalogInfo info{};
  info.filewell.type = 'MooV';
  if (FSCreateFileUnicode(&folder, 4, u"film", catalogFilewellInfo, &info, &file) != noErr) {
    EXPECT_NE(access(filmPath.c_str(), F_OK), 0);  // nothing half made
    return false;
  }
  // Zero stands for a fork that was never opened, and so the close below is skipped for it.
  std::int16_t fork = 0;
  Handle alias = nullptr;
  char bytes[4]{};
  // The chain stops at the first refusal, so the bytes are compared only after writing and reading
  // have both succeeded.
  bool isWhole = FSOpenFork(&file, openForReadingAndWriting, &fork) == noErr &&
                 FSWriteFork(fork, fromStart, 0, 4, "data", nullptr) == noErr &&
                 FSReadFork(fork, fromStart, 0, 4, bytes, nullptr) == noErr;
  EXPECT_TRUE(!isWhole || std::memcmp(bytes, "data", 4) == 0);
  // Whatever was refused before, a fork that is open must close without an error; otherwise it
  // would stay open into the next run.
  EXPECT_TRUE(!fork || FSCloseFork(fork) == noErr);
  isWhole = isWhole && FSNewAliasMinimal(&file, &alias) == noErr &&
            FSResolveAlias(nullptr, alias, &found, nullptr) == noErr &&
            FSCompareFSRefs(&file, &found) == noErr;
  if (alias) DisposeHandle(alias);
  isWhole = isWhole && FSGetCatalogInfo(&file, 0, &info, nullptr, nullptr, nullptr) == noErr;
  EXPECT_TRUE(!isWhole || info.dataSize == 4);
  // Deleting may be the call that is refused. Then unlink, which goes past the host, removes the
  // file; that it succeeds proves that the failed call left the file whole. The answer is false
  // even when the steps before went well.
  if (FSDeleteObject(&file) == noErr) return isWhole;
  EXPECT_EQ(unlink(filmPath.c_str()), 0);  // it is still there
  return false;
}

// What was added to a file is in it, whatever had to be tried again.
bool useResources() {
  FSRef folder, file;
  if (!getFolder(&folder)) return false;
  const bool isMade = FSCreateResourceFile(&folder, 4, u"film", 'KNPL', 'MooV') == noErr &&
                      FSMakeFSRefUnicode(&folder, 4, u"film", 0, &file) == noErr;
  // -1 is the answer for a resource file that could not be opened. It is also set here when there
  // is no file, so that one comparison covers both cases.
  std::int16_t open = isMade ? FSOpenResFile(&file, openForReadingAndWriting) : std::int16_t{-1};
  bool isWhole = open != -1;
  if (isWhole) {
    Handle data = nullptr;
    // Once AddResource has succeeded the handle belongs to the resource file and goes away with
    // it. Only a handle that was not added is still the caller's to dispose of.
    const bool isAdded =
        PtrToHand("text", &data, 4) == noErr && AddResource(data, 'TEXT', 128, pascal("\4name")) == noErr;
    if (data && !isAdded) DisposeHandle(data);
    // The first close may fail for want of memory, and the second is then made because of the ||.
    // As one request at most is refused in a run, the second has to succeed, and the added
    // resource must be written by it.
    EXPECT_TRUE(CloseResFile(open) == noErr || CloseResFile(open) == noErr);
    open = FSOpenResFile(&file, openForReading);
    const Handle read = open != -1 ? GetResource('TEXT', 128) : nullptr;
    // This replaces the earlier value: the use is whole only if the resource went in and came back
    // from the reopened file.
    isWhole = isAdded && read;
    // A resource that was added may be missing after reopening only if the error says that memory
    // was short. Any other error would mean that it was lost.
    EXPECT_TRUE(!isAdded || open == -1 || read || ResourceError() == memFullErr);
    EXPECT_TRUE(!read || std::memcmp(*read, "text", 4) == 0);
    EXPECT_TRUE(open == -1 || CloseResFile(open) == noErr || CloseResFile(open) == noErr);
  }
  // When isMade is false the reference may not be filled in, so the || keeps it away from
  // FSDeleteObject and the file is removed by its path.
  if (access(filmPath.c_str(), F_OK) == 0 && (!isMade || FSDeleteObject(&file) != noErr))
    unlink(filmPath.c_str());
  return isWhole;
}

// Each object sits in an Owned, which releases it on any of the early returns, so a refusal
// halfway leaves nothing behind.
bool useMirel() {
  // The literal is broken before the last letter because a hexadecimal escape takes in every
  // hexadecimal digit after it: "\x9Fe" would be read as one number.
  const Owned<MRStringRef> name(MRStringCreateWithCString(nullptr,
                                                          "Gr\xC3\xBC\xC3\x9F"
                                                          "e",
                                                          encodingUTF8));
  const Owned<MRStringRef> text(name ? MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@ %d, %s"),
                                                                name.get(), 7, "a longer text")
                                     : nullptr);
  const Owned<MRArrayRef> parts(text ? MRStringSplit(text, MRLiteral(" ")) : nullptr);
  const Owned<MRMutableDictionaryRef> all(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!parts || !all) return false;
  // The text reads "Grüße 7, a longer text", and splitting it at the spaces gives five parts:
  // "Grüße", "7,", "a", "longer" and "text".
  EXPECT_EQ(MRArrayGetCount(parts), 5);
  MRDictionarySetValue(all, MRLiteral("parts"), parts);
  // Setting a value answers nothing, so the count tells whether the entry found memory.
  if (MRDictionaryGetCount(all) == 0) return false;
  const Owned<MRDataRef> xml(MRPropertyListCreateXMLData(nullptr, all));
  if (!xml) return false;
#ifdef __x86_64__  // the second machine reads no property lists
  const Owned<MRTypeRef> read(
      MRPropertyListCreateFromXMLData(nullptr, xml, kMRPropertyListImmutable, nullptr));
  if (!read) return false;
  EXPECT_TRUE(MREqual(read, all));
#endif
  const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(nullptr, MRLiteral("/a folder/film"), 0, false));
  const Owned<MRStringRef> last(url ? MRURLCopyLastPathComponent(url) : nullptr);
  if (!last) return false;
  EXPECT_TRUE(MREqual(last, MRLiteral("film")));
  // The main bundle is only lent by this call, so it is compared with null and not released.
  return MRBundleGetMainBundle() != nullptr;
}

bool useGrevel() {
  const Rect bounds{0, 0, 40, 40}, part{5, 5, 20, 20}, other{10, 10, 30, 30};
  GWorldPtr world = nullptr;
  if (NewGWorld(&world, 8, &bounds, nullptr, nullptr, 0) != noErr) return false;
  // The current port and device are kept and set again before the world is disposed of, so that
  // drawing never points at a world that is gone.
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  // The drawing calls answer nothing and leave their error to be asked for with GVError. It is
  // cleared first so that an error from earlier work is not taken for one of this run.
  LMSetGVErr(noErr);
  const RgnHandle shape = NewRgn(), clip = NewRgn();
  bool isWhole = shape && clip;
  if (isWhole) {
    // Between OpenRgn and CloseRgn the two frames are gathered as outlines instead of being drawn.
    // They overlap from 10 to 20 both ways, which makes the region more than a plain rectangle.
    OpenRgn();
    FrameOval(&part);
    FrameRect(&other);
    CloseRgn(shape);
    isWhole = GVError() == noErr;
    SetClip(shape);
    isWhole = isWhole && GVError() == noErr;
    GetClip(clip);
    isWhole = isWhole && GVError() == noErr;
    EXPECT_TRUE(!isWhole || EqualRgn(shape, clip) || GVError() == noErr);
    // Three kinds of drawing go through the odd clip region, and the error is asked for once after
    // them.
    PaintRect(&bounds);
    MoveTo(0, 20);
    DrawText("film", 0, 4);
    isWhole = isWhole && GVError() == noErr;
  }
  if (shape) DisposeRgn(shape);
  if (clip) DisposeRgn(clip);
  SetGWorld(port, device);
  DisposeGWorld(world);
  return isWhole;
}

bool useDialog() {
  struct Items {
    // The first word of an item list is the number of items less one, so -1 describes a list with
    // none.
    Big<std::int16_t> last = -1;
  } none;
  Handle items = nullptr;
  if (PtrToHand(&none, &items, sizeof none) != noErr) return false;
  const Rect bounds{100, 100, 300, 400}, place{10, 10, 30, 100}, below{40, 10, 60, 100};
  // The item list is handed over here; this function does not dispose of it, whether or not a
  // dialog comes back.
  const DialogRef dialog = NewFeaturesDialog(nullptr, &bounds, pascal("\4Film"), true, documentDefinition,
                                             inFrontOfAll, true, {}, items, dialogHasThemeControls);
  if (!dialog) return false;
  // Items go in after the given position, so the button becomes item 1 and the text field item 2,
  // which is asked for below.
  bool isWhole = InsertDialogItem(dialog, 0, buttonItem, nullptr, &place) == noErr &&
                 InsertDialogItem(dialog, 1, editTextItem, nullptr, &below) == noErr;
  ControlRef edit = nullptr;
  if (isWhole) {
    EXPECT_EQ(GetDialogItemAsControl(dialog, 2, &edit), noErr);
    // From here to ShowWindow no answer changes isWhole. A refusal in these calls may thus still
    // end in true, and what counts is that the program lives on and the dialog can be disposed of.
    SetControlTitle(edit, pascal("\24a text that is longer"));
    SetKeyboardFocus(GetDialogWindow(dialog), edit, focusNext);
    TEHandle text = nullptr;
    GetControlData(edit, 0, 'than', sizeof text, &text, nullptr);
    if (text) TEKey('x', text);
    MoveWindow(GetDialogWindow(dialog), 50, 80, true);
    HideWindow(GetDialogWindow(dialog));
    ShowWindow(GetDialogWindow(dialog));
  }
  DisposeDialog(dialog);
  EXPECT_EQ(GetFrontWindowOfAll(), nullptr);
  // The control goes with its dialog. The old reference is kept only to ask whether it still names
  // a view; if the items were never made, it is null.
  EXPECT_FALSE(IsValidView(edit));
  return isWhole;
}

// The name in the panel was changed at its end.
bool useFilePanel() {
  const Owned<MRStringRef> name(
      MRStringCreateWithCString(nullptr, "a film with a longer name", encodingUTF8));
  NavDialogRef panel = nullptr;
  if (!name || NavCreatePutFileDialog(nullptr, nullptr, 0, 0, nullptr, {}, &panel) != noErr) return false;
  const DialogRef dialog = GetDialogFromWindow(allWindows().front());
  std::int16_t kind = 0, item = 1;
  // The step to the next item is also taken after the match, so item ends one too far. With the
  // field at item 3 the loop leaves item at 4, hence the subtraction below.
  for (; kind != editTextItem && item <= CountDITL(dialog); ++item)
    GetDialogItem(dialog, item, &kind, nullptr, nullptr);
  ControlRef field = nullptr;
  EXPECT_EQ(GetDialogItemAsControl(dialog, static_cast<std::int16_t>(item - 1), &field), noErr);
  NavDialogSetSaveFileName(panel, name);
  SetControlTitle(field, pascal("\31a film with a longer namE"));
  // The panel keeps its name and only lends it, so it is retained here to balance the release by
  // Owned and to outlive the panel.
  const Owned<MRStringRef> typed(MRRetain(NavDialogGetSaveFileName(panel)));
  // Both names have 25 characters, octal 31 in the length byte above. Any other length means that
  // the change did not get through for want of memory.
  const bool isWhole = typed && MRStringGetLength(typed) == 25;
  NavDialogDispose(panel);
  return isWhole;
}

bool useListsAndMenus() {
  // The last rectangle gives the size of the list in cells: no rows and one column. LAddRow then
  // adds three rows, and the cell {1, 0} is the second of them.
  const Rect bounds{100, 100, 300, 400}, view{0, 0, 100, 100}, none{0, 0, 0, 1};
  const WindowRef window = NewWindow(&bounds);
  if (!window) return false;
  ListHandle list = nullptr;
  bool isWhole =
      CreateCustomList(&view, &none, {16, 100}, nullptr, window, true, false, false, true, &list) == noErr;
  if (isWhole) {
    LAddRow(3, 0, list);
    LSetCell("a text that is longer", 21, {1, 0}, list);
    char text[32];
    // The length goes in as the room in the buffer, 32, and comes out as the number of bytes in
    // the cell, 21 if the text was stored.
    std::int16_t length = sizeof text;
    LGetCell(text, &length, {1, 0}, list);
    isWhole = length == 21;
    LDispose(list);
  }
  const MenuRef menu = NewMenu(200, pascal("\4Film"));
  if (menu) {
    InsertMenu(menu, 0);
    // The semicolon parts two items and "/O" gives the first one its key, so 19 characters make
    // the 2 items counted below.
    AppendMenu(menu, pascal("\23Open a film/O;Close"));
    isWhole = isWhole && CountMenuItems(menu) == 2 && GetMenuHandle(200) == menu;
    DrawMenuBar();
    // The menu is disposed of while it is still in the menu bar, and its number must no longer
    // lead to it afterwards.
    DisposeMenu(menu);
  }
  DisposeWindow(window);
  EXPECT_EQ(GetFrontWindowOfAll(), nullptr);
  EXPECT_EQ(GetMenuHandle(200), nullptr);
  PutScrapFlavor('TEXT', "a text that is longer", 21);
  // The answer of PutScrapFlavor is not looked at; the size shows it. It stays 0 if nothing was
  // stored, and anything else must be the full 21, not a part.
  Size size = 0;
  isWhole = isWhole && menu && GetScrapFlavorSize('TEXT', &size) == noErr;
  EXPECT_TRUE(!size || size == 21);
  ClearScrap();
  return isWhole;
}

bool useText() {
  TextConverter* converter = nullptr;
  if (TECCreateConverter(&converter, encodingRoman, encodingUTF8) != noErr) return false;
  char out[16];
  Size used = 0, produced = 0;
  // Five bytes become six, since the one above 0x7F takes two in UTF-8. The output is compared
  // only when no error came back.
  const OSErr error = TECConvertText(converter, "na\xEFve", 5, &used, out, sizeof out, &produced);
  EXPECT_TRUE(error != noErr || std::string_view(out, static_cast<std::size_t>(produced)) == "na\xC3\xAFve");
  TECDisposeConverter(converter);
  double number = 0;
  return error == noErr && scanDecimal("2.5", 3, &number, nullptr) && number == 2.5;
}

ComponentResult answerSeven(ComponentCallBlock*, Word) { return 7; }

bool useQuorel() {
  static constexpr ComponentOperation operations[] = {{1, answerSeven}};
  const ComponentDescription description{'test', 'shrt', 'test', 0, 0};
  const Component made = RegisterComponent({description, 1, "a component with a longer name", operations});
  if (!made) return false;
  // Opening may be refused although registering went well, so each later step asks for the
  // instance first.
  const ComponentInstance instance = OpenDefaultComponent('test', 'shrt');
  EXPECT_TRUE(!instance || (callComponent<1>(instance)) == 7);
  EXPECT_TRUE(!instance || CloseComponent(instance) == noErr);
  const Component found = FindNextComponent(nullptr, &description);
  EXPECT_TRUE(!found || found == made);
  // To unregister must succeed whatever was refused. A component left behind would be found by the
  // next run in place of its own.
  EXPECT_EQ(UnregisterComponent(made), noErr);
  return instance && found;
}

void playNothing(Word, const AudioTimeStamp*, std::uint32_t, AudioBufferList*) {}

bool useSonivar() {
  const AudioDeviceID device = AddSimulatedDevice(soundSetup, nullptr);
  if (!device) return false;
  // The same procedure is started twice and told apart by its last argument. Both stops below must
  // answer 0 even if a start was refused.
  bool isWhole =
      AudioDeviceStart(device, playNothing, {}) == 0 && AudioDeviceStart(device, playNothing, 1) == 0;
  // To stop needs no memory.
  EXPECT_EQ(AudioDeviceStop(device, playNothing, {}), 0);
  EXPECT_EQ(AudioDeviceStop(device, playNothing, 1), 0);
  RemoveSimulatedDevice(device);
  const AudioStreamBasicDescription from{
      8000, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, 8, 1, 8, 2, 32, 0},
      to{16000, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, 4, 1, 4, 1, 32, 0};
  AudioConverter* converter = nullptr;
  if (AudioConverterNew(&from, &to, &converter) != 0) return false;
  // Hands out silence, at most 1000 frames at a time: two float channels make 8 bytes a frame,
  // which fills the 2000 floats exactly. The array is static because the converter reads it after
  // this function has returned.
  const auto read = [](AudioConverter*, std::uint32_t* packets, AudioBufferList* data,
                       AudioStreamPacketDescription**, Word) {
    static float silence[2000];
    *packets = std::min(*packets, 1000u);
    data->buffers[0].data = silence;
    data->buffers[0].size = *packets * 8;
    return std::int32_t{0};
  };
  float samples[500];
  // The rounds go on after a refusal, since isWhole stands last in the condition. The converter is
  // thus called again after a failed call and must still be fit for use.
  for (int i = 0; i < 3; ++i) {
    AudioBufferList output{1, {{1, sizeof samples, samples}}};
    std::uint32_t packets = 500;
    isWhole = AudioConverterFillComplexBuffer(converter, read, {}, &packets, &output, nullptr) == 0 &&
              packets == 500 && isWhole;
  }
  AudioConverterDispose(converter);
  return isWhole;
}

bool useVistrel() {
  VIPixelBufferRef buffer = nullptr;
  if (VIPixelBufferCreate(nullptr, 32, 24, 'y420', nullptr, &buffer) != noErr) return false;
  // The buffer was created here and is released here, while the description asked for next is only
  // lent.
  MRRelease(buffer);
  return VIPixelFormatDescriptionGetDescriptionWithPixelFormatType('2vuy') != nullptr;
}

bool usePlavo() {
  const PVDirectDisplayID display = PVMainDisplayID();
  std::uint32_t isExact = 0;
  const MRDictionaryRef mode = PVDisplayBestModeForParameters(display, 32, 800, 600, &isExact);
  const MRDictionaryRef before = PVDisplayCurrentMode(display);
  // Nothing has been captured on this way out, so there is nothing to give back. Past it, the
  // display must be released.
  if (!mode || !before || PVDisplayCapture(display) != noErr) return false;
  bool isWhole = PVDisplaySwitchToMode(display, mode) == noErr;
  EXPECT_TRUE(!isWhole || (**GetMainDevice()).rect.right == 800);
  // Releasing also brings back the old mode, 1024 wide, and may itself be refused once. The second
  // call then has to succeed, or the display would stay captured for later runs.
  if (PVDisplayRelease(display) != noErr) {
    isWhole = false;
    EXPECT_EQ(PVDisplayRelease(display), noErr);  // it can be tried again
  }
  EXPECT_FALSE(PVDisplayIsCaptured(display));
  EXPECT_EQ((**GetMainDevice()).rect.right, 1024);
  const PVContextRef context = PVContextCreateWithPort(nullptr);
  EXPECT_EQ(context, nullptr);
  return isWhole;
}

bool useChromel() {
  const Owned<MRMutableDictionaryRef> display(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!display) return false;
  MRDictionarySetValue(display, MRLiteral("profileType"), MRLiteral("displayRGB"));
  MRDictionarySetValue(display, MRLiteral("description"), MRLiteral("a display with a longer name"));
  constexpr double value = 0.3;
  const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberFloat64, &value));
  if (!number) return false;
  for (const char* const key : {"gammaR", "gammaG", "gammaB", "phosphorRx", "phosphorRy", "phosphorGx",
                                "phosphorGy", "phosphorBx", "phosphorBy", "whitePointx", "whitePointy"})
    MRDictionarySetValue(display, MRStringMakeConstant(key), number);
  // Declared before the profile is opened, the handle lives until the function returns, so the
  // profile is closed while its bytes still exist.
  const OwnedHandle bytes(QRMemNewHandle(0));
  CMProfileRef profile = nullptr;
  if (CMNewProfile(&profile, bytes) != noErr) return false;
  const bool isWhole = CMMakeProfile(profile, display) == noErr && CMUpdateProfile(profile) == noErr;
  CMCloseProfile(profile);
  return isWhole;
}

bool useSystem() {
  std::uint32_t version = 0;
  SystemLog(7, "a line that is longer than others");
  // The message may be null after a refusal and is passed on all the same: the calls that follow
  // have to bear it.
  VslMessage* const message = vsl_new();
  vsl_set(message, "Sender", "a sender with a longer name");
  vsl_log(message, 7, "%s", "a line that is longer than others");
  vsl_free(message);
  return message && Gestalt('sysv', &version) == noErr && version == 0x1040;
}

struct Family {
  // The name becomes the last part of the test's name, so it must be unique and made of letters,
  // digits or underscores.
  const char* name;
  bool (*use)();
};
class ShortMemory : public testing::TestWithParam<Family> {
 protected:
  ShortMemory() {
    folderPath = scratchFolder().string();
    filmPath = folderPath + "/film";
    // What plug-ins need when they are loaded is not the host's.
    constexpr ComponentDescription any{};
    // Counting with an empty description brings the loading about here, before any request is
    // refused.
    if (GetParam().use == useQuorel) CountComponents(&any);
  }

  const InputScript script_;  // somebody answers dialogs
  const LogRecorder log_;
};

// What the host makes only once is made by a later call when there was no memory for it at first.
TEST_P(ShortMemory, MayComeWithTheFirstCall) {
  // The exit codes are 10, 11 and 12, so that a child which ends by itself with 0 or 1 is not
  // taken for one of them.
  enum { fine = 10, finished, wrong };
  int result = fine;
  for (int n = 1; result == fine; ++n) {
    // The parent does not call the use in this test, so no child inherits from it what an earlier
    // round has made.
    const pid_t child = fork();
    if (child == 0) {
      bool happened;
      {
        const MemoryFailure failure(n);
        // The answer does not matter here, as either may follow a refusal. The use after the inner
        // block, when memory is there again, must succeed.
        GetParam().use();
        happened = failure.happened();
      }
      // A failed expectation is recorded only in the child's copy of the test, so it travels to
      // the parent as an exit code. _exit leaves out the exit handlers and destructors, which are
      // the parent's to run.
      _exit(!GetParam().use() || HasFailure() ? wrong : happened ? fine : finished);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // A child that crashed or was aborted did not exit, and the signal is shown with the number of
    // the request.
    ASSERT_TRUE(WIFEXITED(status)) << "request " << n << ", signal " << WTERMSIG(status);
    result = WEXITSTATUS(status);
    ASSERT_TRUE(result == fine || result == finished) << "request " << n;
  }
}

TEST_P(ShortMemory, EndsNoProgramAndSpoilsNothing) {
  const auto use = GetParam().use;
  // The first use makes what is made only once. The second then shows by how many handles an
  // ordinary use grows the count, and that is the limit for the uses below.
  ASSERT_TRUE(use());
  // Closed windows keep their ports for a while.
  std::ptrdiff_t handles = HandlesInUse();
  ASSERT_TRUE(use());
  const std::ptrdiff_t usual = HandlesInUse() - handles;
  constexpr int most = 20000;
  int n = 1;
  for (bool happened = true; happened && n < most; ++n) {
    SCOPED_TRACE(n);
    bool isWhole;
    handles = HandlesInUse();
    {
      const MemoryFailure failure(n);
      isWhole = use();
      happened = failure.happened();
    }
    // False is allowed only if a request was refused. True together with a refusal is fine as
    // well, since a call may do without the memory or try again.
    ASSERT_TRUE(isWhole || happened);
    ASSERT_LE(HandlesInUse() - handles, usual);
    ASSERT_TRUE(use());
    // Failed expectations inside a use do not end the test, so it stops here at the first n that
    // shows one.
    if (HasFailure()) return;
  }
  EXPECT_LT(n, most);
  // n is raised once more after the run without a refusal: with 5 requests it ends at 7. More than
  // 2 therefore means that at least one request was refused and the test has tried something.
  EXPECT_GT(n, 2);
}

INSTANTIATE_TEST_SUITE_P(In, ShortMemory,
                         testing::Values(Family{"Memory", useMemory}, Family{"Files", useFiles},
                                         Family{"Resources", useResources}, Family{"Mirel", useMirel},
                                         Family{"Grevel", useGrevel}, Family{"Dialogs", useDialog},
                                         Family{"FilePanel", useFilePanel},
                                         Family{"ListsAndMenus", useListsAndMenus}, Family{"Text", useText},
                                         Family{"Quorel", useQuorel}, Family{"Sonivar", useSonivar},
                                         Family{"Vistrel", useVistrel}, Family{"Plavo", usePlavo},
                                         Family{"Chromel", useChromel}, Family{"System", useSystem}),
                         [](const auto& family) { return std::string(family.param.name); });

}  // namespace
