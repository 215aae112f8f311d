/*
 * Checks the handlers that show a presentation's status: a waiting movie, a status text and an
 * error text, drawn into a port or visual context or sent to a client as frames. Most tests make a
 * handler, tell it what has happened, let it idle, and then look at the pixels of a blue port.
 * Drawing happens during idling, so a change shows only after the next idle. The last tests attach
 * handlers to presentations driven by a test conductor, and follow who owns a handler and when it
 * ends.
 */
#include "kinemo/status_handlers.h"

#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/grevel.h"
#include "host/mirel/owned.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "streaming/status/handler.h"
#include "tests/streaming/conductor.h"

namespace {

constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF}, red{0xFFFF, 0, 0}, blue{0, 0, 0xFFFF};

// A blue port, with a handler that is shown 10 pixels to the right and 20 down in it.
class StatusHandlers : public testing::Test {
 protected:
  // The port is made current because fill paints into whatever port is current. Blue is the
  // background that drawn() leaves out of account.
  StatusHandlers() {
    EnterMovies();
    constexpr Rect bounds{0, 0, 200, 260};
    NewGWorld(&port, 32, &bounds, nullptr, nullptr, 0);
    SetGWorld(port, nullptr);
    fill(blue);
  }
  // Also runs after tests that have ended the handler themselves or have set the port to null.
  ~StatusHandlers() override {
    KMSStatusHDisposeHandler(handler);
    DisposeGWorld(port);
  }

  void fill(const RGBColor& color) const {
    constexpr Rect all{0, 0, 200, 260};
    RGBForeColor(&color);
    PaintRect(&all);
    RGBForeColor(&black);
  }
  // Replaces any earlier handler. Offsets and sizes are 16.16 fixed-point numbers, hence the
  // shifts. The area is 240 wide and begins at 10, 20, so a height of 180 reaches exactly to the
  // bottom of the port.
  void make(std::int16_t height, std::uint32_t flags = 0) {
    KMSStatusHDisposeHandler(handler);
    ASSERT_EQ(KMSStatusHNewHandler(flags, &handler), noErr);
    MatrixRecord matrix = identityMatrix;
    TranslateMatrix(&matrix, 10 << 16, 20 << 16);
    EXPECT_EQ(KMSStatusHSetGWorld(handler, port, nullptr), noErr);
    EXPECT_EQ(KMSStatusHSetMatrix(handler, &matrix), noErr);
    EXPECT_EQ(KMSStatusHSetDimensions(handler, 240 << 16, height << 16), noErr);
  }
  // The result starts at 0, so 0 coming back means that the handler had nothing to report.
  std::uint32_t idle(std::uint32_t flags = 0) const {
    KMSIdleParams params{0, 0, flags, 0};
    KMSStatusHIdle(handler, &params);
    return params.result;
  }
  // The smallest rectangle, in the handler's area, around pixels that are neither white nor blue: all of
  // them, or only those of one colour.
  Rect drawn(const RGBColor* only = nullptr) const {
    // Starts empty, and a union with an empty rectangle gives the other one. Otherwise the corner
    // of the port would be part of every result.
    Rect around{};
    for (std::int16_t v = 0; v < 200; ++v) {
      for (std::int16_t h = 0; h < 260; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(port), h, v, &color);
        // With a colour given, all other pixels are skipped. Without one, white is skipped too,
        // since it is the ground beneath texts.
        if (only ? !(color == *only) : color == white || color == blue) continue;
        const Rect pixel{v, h, static_cast<std::int16_t>(v + 1), static_cast<std::int16_t>(h + 1)};
        UnionRect(&around, &pixel, &around);
      }
    }
    // Takes back the offset from make, so that the pixel at 10, 20 of the port becomes 0, 0 of the
    // handler's area.
    if (!EmptyRect(&around)) OffsetRect(&around, -10, -20);
    return around;
  }
  bool isSeen(const RGBColor* only = nullptr) const {
    const Rect around = drawn(only);
    return !EmptyRect(&around);
  }

  GWorldPtr port = nullptr;
  KMSStatusHandler handler = 0;
  // Time stands still until a test advances it, so texts and movie frames change only when the
  // test wants them to.
  StoppedClock clock;
};

// Asks for the detail text only. Both buffers start as "old", which shows that the other one is
// left alone and that an empty answer really clears the detail.
std::string textOf(std::int32_t status) {
  char text[64] = "old", detail[64] = "old";
  KMSStatusRecord record{0, text, status, detail};
  KMSStatusHGetStatusString(&record, false, true);
  EXPECT_STREQ(text, "old");
  return detail;
}

// An edit list that shows nothing in its second part.
OwnedHandle editsWithGap() {
  // Packed, so that the edits follow the four-byte count without padding, as an edit list handle
  // has them. The list plays from 0 to 100 and is empty from 100 to 200.
  const struct {
    std::int32_t count;
    KMSEdit edits[2];
  } __attribute__((packed, aligned(4))) list{2, {{100, 0, 0x10000}, {100, -1, 0x10000}}};
  OwnedHandle handle;
  QRMemPtrToHand(&list, handle.out(), sizeof list);
  return handle;
}

}  // namespace

TEST(StatusTexts, BelongToTheNumbers) {
  EXPECT_EQ(textOf(0), "");
  EXPECT_EQ(textOf(5), "Connecting...");
  EXPECT_EQ(textOf(13), "Playing");
  // Numbers without a text of their own, negative ones included, are shown as the number itself.
  EXPECT_EQ(textOf(42), "Status 42");
  EXPECT_EQ(textOf(-7), "Status -7");
  // These texts carry a ^0, the mark that MyParamText replaces.
  for (const std::int32_t withNumber : {17, 52}) EXPECT_NE(textOf(withNumber).find("^0"), std::string::npos);
  for (std::int32_t status = 1; status <= 100; ++status) {
    const std::string text = textOf(status);
    EXPECT_LE(text.size(), 31u);
    EXPECT_FALSE(text.empty());
  }
}

TEST(StatusTexts, TakeFurtherTextsIn) {
  // Only the first occurrence of each mark is replaced, so "^1^0^0" keeps its last ^0. A null
  // parameter removes its mark. The capacity includes the length byte: with 6, "ab12345cd" is cut
  // to the five characters "ab123". Parameters go in one after another, so a ^1 brought in by the
  // first is replaced by the second.
  struct {
    const char *text, *p0, *p1;
    int capacity;
    const char* result;
  } const cases[] = {{"Error ^0: ^1", "-5", "gone", 64, "Error -5: gone"},
                     {"^1^0^0", "a", "b", 64, "ba^0"},
                     {"x^0y", nullptr, nullptr, 64, "xy"},
                     {"ab^0cd", "12345", nullptr, 6, "ab123"},
                     {"^0", "^1", "z", 64, "z"},
                     {"nothing", "a", "b", 64, "nothing"}};
  // Null stays null, because a missing parameter is one of the cases.
  const auto pascal = [](const char* text, Str255 out) -> ConstStr255Param {
    if (!text) return nullptr;
    out[0] = static_cast<unsigned char>(std::strlen(text));
    std::memcpy(out + 1, text, out[0]);
    return out;
  };
  for (const auto& each : cases) {
    Str255 text, p0, p1;
    pascal(each.text, text);
    MyParamText(text, each.capacity, pascal(each.p0, p0), pascal(each.p1, p1), nullptr, nullptr);
    EXPECT_EQ(std::string(text + 1, text + 1 + text[0]), each.result);
  }
}

TEST_F(StatusHandlers, ShowAsMuchAsThereIsRoomFor) {
  // The heights lie on both sides of each limit: the status needs 15 pixels, the error 20 and the
  // movie 41. One pixel less and that part is left out.
  struct {
    std::int16_t height;
    bool hasMovie, hasStatus, hasError;
  } const cases[] = {{180, true, true, true},  {41, true, true, true},   {40, false, true, true},
                     {20, false, true, true},  {19, false, true, false}, {15, false, true, false},
                     {14, false, false, false}};
  for (const std::uint32_t flags : {0u, std::uint32_t{kmsShowsNoStatus}}) {
    const bool isOffscreen = flags == 0;  // copied without a text over it, the movie needs no other world
    for (const auto& each : cases) {
      SCOPED_TRACE(testing::Message() << (isOffscreen ? "offscreen " : "on screen ") << each.height);
      fill(blue);
      make(each.height, flags);
      KMSStatusHPrerollNotification(handler, nullptr, 0x10000, 0);
      idle();
      // No text has been set yet, so anything seen here is the movie.
      EXPECT_EQ(isSeen(), each.hasMovie);
      KMSStatusHSetCurrentStatus(handler, 5, nullptr, 0, nullptr);
      KMSStatusHSetCurrentError(handler, -5402, nullptr);
      EXPECT_EQ(idle(), std::uint32_t{kmsStatusDrew});
      // Black stands for the status text, which kmsShowsNoStatus suppresses. The red error text is
      // shown with either flag.
      EXPECT_EQ(isSeen(&black), each.hasStatus && isOffscreen);
      EXPECT_EQ(isSeen(&red), each.hasError);
      const Rect all = drawn();
      EXPECT_GE(std::min(all.left, all.top), 0);
      EXPECT_LE(all.bottom, each.height);
      EXPECT_LE(all.right, 240);
    }
  }
}

TEST_F(StatusHandlers, TextsFollowWhatHappens) {
  make(30);
  KMSStatusHSetCurrentStatus(handler, 1, "A rather long status", 12, nullptr);
  idle();
  const Rect whole = drawn();
  // Nothing has changed since the last idle, so nothing is drawn. The flag in the next line forces
  // a drawing all the same.
  EXPECT_EQ(idle(), 0u);
  EXPECT_EQ(idle(kmsStatusMustDraw), std::uint32_t{kmsStatusDrew});
  clock.advance(6);  // now the detail
  // With this flag the handler only says that it would draw. The detail, "12", appears with the
  // plain idle that follows.
  EXPECT_EQ(idle(kmsStatusOnlyTells), std::uint32_t{kmsStatusWantsToDraw});
  idle();
  EXPECT_LT(drawn().right, whole.right) << "nothing is left of the longer text";
  KMSStatusRecord status{};
  KMSStatusHGetCurrentStatus(handler, &status);
  EXPECT_EQ(status.status, 1);
  EXPECT_EQ(status.detail, 12);

  KMSStatusHSetCurrentStatus(handler, 0, "", 0, nullptr);
  idle();
  EXPECT_FALSE(isSeen());
  // Longer than the 255 characters a Pascal string can hold, and wider than the area.
  KMSStatusHSetCurrentError(handler, -1, std::string(300, 'x').c_str());
  const RgnHandle clip = NewRgn();
  SetRectRgn(clip, 0, 0, 230, 200);
  // The region is disposed of right afterwards, so the handler cannot rely on the caller's handle.
  // The clip is in port coordinates: its right edge at 230 is 220 in the handler's area.
  KMSStatusHSetClip(handler, clip);
  DisposeRgn(clip);
  fill(blue);
  idle();
  EXPECT_TRUE(isSeen(&red));
  EXPECT_LE(drawn().right, 220);
}

TEST_F(StatusHandlers, WithoutAMovieOnlyTextsCoverThePort) {
  make(100, kmsShowsNoWaitMovie);
  const auto countWhite = [&] {
    int count = 0;
    for (std::int16_t v = 0; v < 200; ++v) {
      for (std::int16_t h = 0; h < 260; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(port), h, v, &color);
        count += color == white;
      }
    }
    return count;
  };
  KMSStatusHSetCurrentStatus(handler, 1, "Short", 0, nullptr);
  KMSStatusHStartNotification(handler, 0);
  idle();
  const Rect text = drawn();
  EXPECT_GT(countWhite(), 0);
  // White may cover less than one full-width strip 14 pixels high. The ground is painted behind
  // the text only, and the rest of the port stays blue.
  EXPECT_LT(countWhite(), 14 * 240);
  KMSStatusHSetCurrentStatus(handler, 1, "A longer one", 0, nullptr);
  idle();
  EXPECT_GT(drawn().right, text.right);
  // Going back to the shorter text must give exactly the first rectangle, so the end of the longer
  // one has to be erased.
  KMSStatusHSetCurrentStatus(handler, 1, "Short", 0, nullptr);
  idle();
  EXPECT_EQ(drawn(), text);
}

TEST_F(StatusHandlers, TheMovieWaitsForInstantOnAndGoesWhenTimeStarts) {
  make(120, kmsStatusWaitsToShow);
  KMSStatusHStartNotification(handler, 0);
  idle();
  EXPECT_FALSE(isSeen());
  PicHandle picture = nullptr;
  // While the movie waits to be shown, there is no picture to be had either.
  EXPECT_NE(KMSStatusHGetPicture(handler, &picture), noErr);
  const std::uint8_t isInstantOn = 0;
  // Being told about instant-on is what releases the movie, even though the value told is 0.
  KMSStatusHSetInfo(handler, 'iomd', &isInstantOn);
  idle();
  EXPECT_TRUE(isSeen());
  EXPECT_EQ(KMSStatusHGetPicture(handler, &picture), noErr);
  ASSERT_NE(picture, nullptr);
  KillPicture(picture);

  // It moves.
  const auto pixels = [&] {
    const PixMapHandle map = GetPortPixMap(port);
    // Takes all 200 rows with their full row bytes, so that any changed pixel makes the strings
    // differ.
    return std::string(GetPixBaseAddr(map), static_cast<std::size_t>(KMGetPixMapHandleRowBytes(map)) * 200);
  };
  const std::string before = pixels();
  // 0.6 seconds are enough for the movie to reach another frame.
  clock.advance(0.6);
  EXPECT_EQ(idle(), std::uint32_t{kmsStatusDrew});
  EXPECT_NE(pixels(), before);

  KMSStatusHTimeStartNotification(handler);
  idle();
  EXPECT_LE(drawn().bottom, 14) << "only the text is left";
}

TEST_F(StatusHandlers, MirroredAreasShowAMirroredMovieInTheSamePlace) {
  make(120, kmsShowsNoStatus);
  KMSStatusHStartNotification(handler, 0);
  idle();
  const Rect upright = drawn();
  MatrixRecord matrix = identityMatrix;
  // Mirroring turns x into -x, and the shift by 250 makes that 250 - x. The area's edges 0 and 240
  // land on 250 and 10, the same columns as before, so only the contents are reversed.
  ScaleMatrix(&matrix, -0x10000, 0x10000, 0, 0);
  TranslateMatrix(&matrix, 250 << 16, 20 << 16);
  KMSStatusHSetMatrix(handler, &matrix);
  fill(blue);
  // The area was painted over from outside, which the handler cannot notice, so it is made to
  // draw.
  idle(kmsStatusMustDraw);
  const Rect mirrored = drawn();
  EXPECT_EQ(mirrored.left, 240 - upright.right);
  EXPECT_EQ(mirrored.right, 240 - upright.left);
  EXPECT_EQ(mirrored.top, upright.top);
}

TEST_F(StatusHandlers, TheMovieGoesToAVisualContext) {
  Owned<KMVisualContext> context;
  ASSERT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context.out()), noErr);
  make(100);
  KMSStatusHStartNotification(handler, 0);
  ASSERT_EQ(KMSStatusHSetVisualContext(handler, context), noErr);
  // Setting the same context again is accepted.
  EXPECT_EQ(KMSStatusHSetVisualContext(handler, context), noErr);
  KMSStatusHSetCurrentStatus(handler, 5, nullptr, 0, nullptr);
  idle();
  EXPECT_FALSE(isSeen()) << "nothing is drawn into the port";
  Owned<VIPixelBufferRef> image;
  EXPECT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  EXPECT_TRUE(image);
  // Giving the handler a port leads the movie back from the context into that port.
  KMSStatusHSetGWorld(handler, port, nullptr);
  idle();
  EXPECT_TRUE(isSeen());
}

TEST_F(StatusHandlers, LeaveTheirContextAlsoForAPortWithoutRoom) {
  Owned<KMVisualContext> context;
  ASSERT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context.out()), noErr);
  // Static, because a lambda that becomes a plain function pointer cannot capture a local
  // variable.
  static int images;
  const KMVisualContextImageAvailableCallback count = [](KMVisualContext, const VITimeStamp*, Word) {
    ++images;
  };
  KMVisualContextSetImageAvailableCallback(context, count, nullptr);
  // Too low for the movie in a port, which needs 41 pixels. The handler has to let go of the
  // context even though it cannot show the movie in its new place.
  make(30);
  ASSERT_EQ(KMSStatusHSetVisualContext(handler, context), noErr);
  KMSStatusHStartNotification(handler, 0);
  idle();
  KMSStatusHSetGWorld(handler, port, nullptr);
  idle();
  // Counting begins after the move to the port. Each of the four steps is long enough for a new
  // movie frame, and none may arrive in the context any more.
  images = 0;
  for (int i = 0; i < 4; ++i) {
    clock.advance(0.6);
    idle();
  }
  EXPECT_EQ(images, 0);
}

TEST_F(StatusHandlers, HandFramesToAClientWhoMayEndThem) {
  struct Client {
    KMSStatusHandler handler;
    int frames = 0;
    std::uint32_t sequence = 0;
    bool ends = false;
  } client{0};
  const auto take = [](Word frame, Word refCon) -> ComponentResult {
    const KMSStatusFrame& sent = *frame.to<const KMSStatusFrame*>();
    Client& self = *refCon.to<Client*>();
    EXPECT_EQ(sent.type, OSType{'vide'});
    EXPECT_EQ((*sent.description)->width, 240);
    EXPECT_EQ((*sent.description)->height, 100);
    // At least four bytes for each pixel, and rows may be longer than their pixels need.
    EXPECT_GE(sent.dataSize, 240 * 100 * 4);
    ++self.frames;
    self.sequence = sent.sequence;
    // Ends the handler from inside its own idle call. That call must still finish and report that
    // it drew, without using the handler again.
    if (self.ends) KMSStatusHDisposeHandler(self.handler);
    return noErr;
  };
  make(100);
  client.handler = handler;
  const KMSSendDataRecord record{0, take, &client};
  KMSStatusHSetSendDataProc(handler, &record);
  KMSStatusHSetCurrentStatus(handler, 5, nullptr, 0, nullptr);
  idle();
  EXPECT_EQ(client.frames, 1);
  EXPECT_EQ(client.sequence, 10000u);
  EXPECT_FALSE(isSeen()) << "the port stays as it is";
  client.ends = true;
  EXPECT_EQ(idle(kmsStatusMustDraw), std::uint32_t{kmsStatusDrew});
  EXPECT_EQ(client.frames, 2);
  // The number no longer belongs to a handler, so setting its flags is refused.
  EXPECT_EQ(KMSStatusHSetFlags(handler, 0, 0), paramErr);
}

TEST_F(StatusHandlers, LeaveNothingBehind) {
  // Two handlers exist at the same time, so that anything they share has to be released as well.
  // Each is shown and idled, since much is made only on drawing.
  const auto use = [&] {
    KMSStatusHandler two[2] = {};
    for (KMSStatusHandler& each : two) {
      KMSStatusHNewHandler(0, &each);
      KMSStatusHSetGWorld(each, port, nullptr);
      KMSStatusHSetDimensions(each, 100 << 16, 100 << 16);
      KMSStatusHStartNotification(each, 0);
      KMSStatusHIdle(each, nullptr);
    }
    for (const KMSStatusHandler each : two) KMSStatusHDisposeHandler(each);
  };
  use();  // what is made once
  const std::ptrdiff_t handles = HandlesInUse();
  use();
  EXPECT_EQ(HandlesInUse(), handles);
}

TEST_F(StatusHandlers, KeepNoPortThatOnlyHappenedToBeTheCurrentOne) {
  constexpr Rect bounds{0, 0, 10, 10};
  GWorldPtr other = nullptr;
  NewGWorld(&other, 32, &bounds, nullptr, nullptr, 0);
  make(30);  // too low for the movie
  // The other world is current while the handler starts and idles, and is then disposed of. If the
  // handler had kept it as a place to draw or to return to, the last idle would work with a world
  // that is gone.
  SetGWorld(other, nullptr);
  KMSStatusHStartNotification(handler, 0);
  idle();
  SetGWorld(port, nullptr);
  DisposeGWorld(other);
  EXPECT_TRUE(idle(kmsStatusMustDraw) & kmsStatusDrew);
}

TEST_F(StatusHandlers, ShowNothingInEmptyEdits) {
  make(100);
  const OwnedHandle edits = editsWithGap();
  KMSStatusHSetEditList(handler, edits);
  // The result is set to 77 beforehand. 99 is the last moment of the playing edit and is drawn. At
  // 100, in the empty edit, and at 200, the end of the list, the handler leaves the result
  // untouched even though drawing is demanded.
  struct {
    std::int64_t time;
    std::uint32_t result;
  } const cases[] = {{99, kmsStatusDrew}, {100, 77}, {200, 77}};
  for (const auto& each : cases) {
    KMSIdleParams params{0, each.time, kmsStatusMustDraw, 77};
    KMSStatusHIdle(handler, &params);
    EXPECT_EQ(params.result, each.result);
  }
}

TEST_F(StatusHandlers, KeepTheirSettings) {
  make(100);
  std::int16_t left = 0, right = 0, mode = 0;
  RGBColor color;
  Fixed width = 0, height = 0;
  RgnHandle clip = nullptr;
  KMSStatusHSetVolumes(handler, 100, 200);
  KMSStatusHGetVolumes(handler, &left, &right);
  EXPECT_EQ(left, 100);
  EXPECT_EQ(right, 200);
  KMSStatusHSetGraphicsMode(handler, blendMode, &red);
  KMSStatusHGetGraphicsMode(handler, &mode, &color);
  EXPECT_EQ(mode, blendMode);
  EXPECT_EQ(color, red);
  KMSStatusHGetDimensions(handler, &width, &height);
  EXPECT_EQ(height, 100 << 16);
  // Without a clip set, the call succeeds and gives back null.
  EXPECT_EQ(KMSStatusHGetClip(handler, &clip), noErr);
  EXPECT_EQ(clip, nullptr);
  Big<Fixed> size[2];
  // The standard size can be asked for without a handler, and arrives in big-endian form.
  EXPECT_EQ(KMSStatusHGetInfo(0, 'mstd', size), noErr);
  EXPECT_EQ(size[0], 240 << 16);
  EXPECT_EQ(KMSStatusHGetInfo(handler, 'else', size), unknownStreamSelector);
  EXPECT_EQ(KMSStatusHSetInfo(handler, 'else', size), unknownStreamSelector);
  // A number that belongs to no handler. Most setters refuse it with paramErr, but setting volumes
  // answers noErr and the count of presentations is simply 0.
  constexpr KMSStatusHandler unknown = 1;
  EXPECT_EQ(KMSStatusHSetInfo(unknown, 'iomd', size), paramErr);
  EXPECT_EQ(KMSStatusHSetVolumes(unknown, 1, 1), noErr);
  EXPECT_EQ(KMSStatusHSetDimensions(unknown, 1, 1), paramErr);
  EXPECT_EQ(KMSStatusHGetNumPresentations(unknown), 0);
}

// Pictures that are put together offscreen have lost the place that they go to.
TEST_F(StatusHandlers, OutliveTheirWorld) {
  make(100);
  // Blending has the handler put its pictures together offscreen before they go to the port.
  KMSStatusHSetGraphicsMode(handler, blendMode, &red);
  idle(kmsStatusMustDraw);
  // The member becomes null in the same step, so that the destructor does not dispose of the world
  // a second time. Idling and a change of mode have to manage without it.
  DisposeGWorld(std::exchange(port, nullptr));
  idle(kmsStatusMustDraw);
  KMSStatusHSetGraphicsMode(handler, copyMode, nullptr);
  CGrafPtr world = port;
  EXPECT_EQ(KMSStatusHGetGWorld(handler, &world, nullptr), noErr);
  EXPECT_EQ(world, nullptr);
}

TEST_F(StatusHandlers, OutliveTheLibrary) {
  make(100);
  EXPECT_EQ(KMSStatusHStartNotification(handler, 0), noErr);
  idle(kmsStatusMustDraw);
  // Handlers keep their numbers and settings when the library is closed and opened again.
  ExitMovies();
  EnterMovies();
  KMSStatusHSetDimensions(handler, 200 << 16, 30 << 16);  // where the movie has no room
  EXPECT_EQ(idle(kmsStatusMustDraw), std::uint32_t{kmsStatusDrew}) << "its texts";
}

// --- With presentations

TEST_F(StatusHandlers, ServeSeveralPresentationsUntilTheseAreGone) {
  TestConductor conductor;
  make(100);
  KMSStatusHandler other = 0;
  KMSStatusHNewHandler(0, &other);
  const OwnedHandle edits = editsWithGap();
  conductor.params.editList = edits;
  {
    // Both presentations end with this block while the handlers and the edit list live on, so the
    // counts below show whether they have detached themselves.
    const TestPresentation first(conductor), second(conductor);
    for (const KMSPresentation each : {first.id, second.id}) {
      EXPECT_EQ(KMSStatusHSetPresentation(handler, each), noErr);
      KMSStatusHandler found = 0;
      KMSPresGetStatusHandler(each, &found);
      EXPECT_EQ(found, handler);
    }
    KMSPresentation found = 0;
    // Presentations are counted from 1 in the order they were set, so 2 is the second and 3 is
    // beyond the end.
    EXPECT_EQ(KMSStatusHGetIndPresentation(handler, 2, &found), noErr);
    EXPECT_EQ(found, second.id);
    EXPECT_EQ(KMSStatusHGetIndPresentation(handler, 3, &found), unknownStreamData);
    // Another handler takes one over, and the first one does not take it away again.
    KMSStatusHSetPresentation(other, first);
    KMSStatusHRemovePresentation(handler, first);
    KMSPresGetStatusHandler(first, &found);
    EXPECT_EQ(found, other);
  }
  EXPECT_EQ(KMSStatusHGetNumPresentations(handler), 0);
  EXPECT_EQ(KMSStatusHGetNumPresentations(other), 0);
  EXPECT_EQ(idle(kmsStatusMustDraw), std::uint32_t{kmsStatusDrew}) << "the edit list went with them";
  KMSStatusHDisposeHandler(other);
}

TEST_F(StatusHandlers, KeepTheirOwnPlaceAndTheContextOfTheirPresentation) {
  TestConductor conductor;
  const TestPresentation presentation(conductor);
  Owned<KMVisualContext> context;
  ASSERT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context.out()), noErr);
  // Gives the horizontal offset in whole pixels. It has to remain the 10 from make, since
  // kmsStatusHasOwnPlace keeps the presentation from moving the handler.
  const auto matrix = [&] {
    MatrixRecord found{};
    KMSStatusHGetMatrix(handler, &found);
    return found.tx >> 16;
  };
  make(100, kmsStatusHasOwnPlace);
  EXPECT_EQ(KMSStatusHSetPresentation(handler, presentation), noErr);
  EXPECT_EQ(matrix(), 10);

  KMSPresSetVisualContext(presentation, 0, context);
  // The presentation stops passing on its media settings and starts again. Afterwards the handler
  // must have the context once more.
  for (const bool sends : {true, false, true}) KMSPresSetSendMediaParamsToStatusH(presentation, sends);
  EXPECT_EQ(findStatusHandler(handler)->visualContext, context.get());
}

TEST_F(StatusHandlers, EndWithThePresentationThatMadeThem) {
  TestConductor conductor;
  KMSStatusHandler own = 0;
  {
    const TestPresentation presentation(conductor);
    KMSPresGetStatusHandler(presentation, &own);
    // Setting the same presentation twice must not list it twice, nor change that the handler ends
    // with it. Handlers made by a client, as in the tests above, outlive their presentations
    // instead.
    EXPECT_EQ(KMSStatusHSetPresentation(own, presentation), noErr) << "it is given to it once more";
    EXPECT_EQ(KMSStatusHGetNumPresentations(own), 1);
  }
  EXPECT_EQ(KMSStatusHSetFlags(own, 0, 0), paramErr);
}

TEST_F(StatusHandlers, PresentationsShowWhatTheirConductorsReport) {
  TestConductor conductor;
  // Describes the same area as make(100) does, so drawn() works here too. The conductor keeps a
  // pointer to it, so it is declared before the presentation and outlives it.
  KMSMediaParams media{};
  media.width = 240 << 16;
  media.height = 100 << 16;
  media.matrix = identityMatrix;
  TranslateMatrix(&media.matrix, 10 << 16, 20 << 16);
  media.port = port;
  media.graphicsMode = ditherMode;
  conductor.params.mediaParams = &media;
  const TestPresentation presentation(conductor);
  KMSPresPreroll(presentation, 0, 0, 0x10000, 0);
  KMSStatusRecord connecting{5, nullptr, 0, nullptr};
  conductor.report(noErr, 'stat', &connecting);
  KMSPresIdle(presentation, nullptr);
  EXPECT_TRUE(isSeen(&black));
  // Texts alone stay near the top of the area, so something drawn below 50 has to be the movie.
  EXPECT_GT(drawn().bottom, 50) << "the movie";
  const char* why = "It is gone.";
  // An error report passes the address of the text pointer, not the text itself.
  conductor.report(-43, 'err ', &why);
  KMSPresIdle(presentation, nullptr);
  EXPECT_TRUE(isSeen(&red));
  // Its client takes its handler away while it works.
  KMSStatusHandler own = 0;
  KMSPresGetStatusHandler(presentation, &own);
  conductor.meanwhile = [&] { KMSPresSetStatusHandler(presentation, 0, false); };
  KMSStatusHStreamChangedNotification(own);
  KMSPresIdle(presentation, nullptr);
  // The number may still be used after its handler has ended. Reading flags into null answers
  // noErr, so it is the refused setter in the next line that shows the handler is gone.
  EXPECT_EQ(KMSStatusHGetFlags(own, nullptr), noErr);
  EXPECT_EQ(KMSStatusHSetFlags(own, 0, 0), paramErr);
}
