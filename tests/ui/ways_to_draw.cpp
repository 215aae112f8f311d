/*
 * Draws a small picture, shapes, texts and films through the calls that the table in waysToDraw
 * lists. A ThingsToDraw must live while the ways run: its constructor fills the variables below
 * with the picture as pixels, as image data with a description, as a recording and as an open
 * file, and the ways take it from there. Each way gets the port to draw into; those that leave the
 * parameter unnamed draw into the current port, which the caller has to set before. The ways
 * return nothing, so where a result counts, they check it themselves.
 */
#include "tests/ui/ways_to_draw.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "host/files.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/owned_world.h"
#include "host/mirel/owned.h"
#include "host/text_edit.h"
#include "host/theme.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"
#include "tests/support/host_folder.h"

namespace {

// The sides are top, left, bottom, right. The image and its place are both 40 high and 60 wide, so
// drawing there only moves it; the larger one is 80 by 120, twice the size both ways.
constexpr Rect image{0, 0, 40, 60}, place{20, 30, 60, 90}, larger{10, 20, 90, 140};
constexpr RGBColor half{0x8000, 0x8000, 0x8000};
constexpr std::uint32_t usualQuality = 0x200;

// These are set by the constructor of ThingsToDraw and disposed of by its destructor; the ways
// only borrow them.
GWorldPtr picture = nullptr, video = nullptr;  // white on the left, red on the right
// Describes the bytes in data, which are the rows of the picture as they lie in memory. Calls that
// decompress need both.
ImageDescriptionHandle description = nullptr;
Handle data = nullptr;
PicHandle recording = nullptr;
std::int16_t pictureFile = 0;

PixMap* pixelsOf(CGrafPtr port) { return *GetPortPixMap(port); }
std::int32_t dataSize() { return static_cast<std::int32_t>(QRMemGetHandleSize(data)); }
// Maps the image to its place: a move by 30 to the right and 20 down, with no scaling.
MatrixRecord toPlace() {
  MatrixRecord matrix;
  RectMatrix(&matrix, &image, &place);
  return matrix;
}

// A 32-bit world of the canvas's size, for films and sprites to be put together in. The caller
// owns it and has to keep it longer than what draws into it.
OwnedWorld newLayer() {
  GWorldPtr world = nullptr;
  EXPECT_EQ(NewGWorld(&world, 32, &canvas, nullptr, nullptr, 0), noErr);
  return OwnedWorld(world);
}

// What of old letters shines through is seen on white as well.
GWorldPtr makePicture(OSType format) {
  constexpr Rect right{0, 30, 40, 60};
  GWorldPtr world = nullptr;
  EXPECT_EQ(KMNewGWorld(&world, format, &image, nullptr, nullptr, 0), noErr);
  // The new world is still current on return. Whoever draws elsewhere afterwards has to set the
  // port again, as the constructor of ThingsToDraw does before it records.
  SetGWorld(world, nullptr);
  EraseRect(&image);
  RGBForeColor(&red);
  PaintRect(&right);
  RGBForeColor(&black);
  return world;
}

// The constructor of ThingsToDraw writes the picture under a name that import looks up again, so
// both must use the same one.
FSSpec fileNamed(const char* name) {
  const std::string path = scratchFolder() / name;
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);  // which need not be there yet
  return file;
}

// --- The host's own drawing

PolyHandle makePolygon() {
  // The lines between begin and end are collected into a triangle. The caller has to dispose of
  // it.
  BeginPolygon();
  MoveTo(140, 50);
  LineTo(180, 50);
  LineTo(160, 90);
  return EndPolygon();
}

// The table gives the place alone as drawn, so the oval, the region and the polygon beside it are
// compared only where the whole canvas is.
void fill(CGrafPtr) {
  constexpr RGBColor color{0, 0x8000, 0};
  constexpr Rect oval{2, 100, 40, 160}, hole{30, 40, 40, 60};
  RGBForeColor(&color);
  PaintRect(&place);
  EraseRect(&hole);
  PaintOval(&oval);
  const OwnedRgn region(NewRgn());
  // Here the order is left, top, right, bottom, unlike in a Rect: the region reaches from 100 to
  // 130 across and from 50 to 66 down. The second one lies within it and leaves a hole.
  SetRectRgn(region.get(), 100, 50, 130, 66);
  PaintRgn(region.get());
  SetRectRgn(region.get(), 110, 54, 120, 62);
  EraseRgn(region.get());
  const PolyHandle polygon = makePolygon();
  PaintPolygon(polygon);
  DisposePolygon(polygon);
  RGBForeColor(&black);
}

void drawLines(CGrafPtr) {
  constexpr Rect oval{2, 100, 40, 160};
  MoveTo(0, 0);
  LineTo(30, 90);
  // Relative to the end of the last line: from 30, 90 it leads to 70, 60.
  LineBy(40, -30);
  FrameRect(&place);
  FrameOval(&oval);
  FrameArc(&larger, 45, 120);
  const OwnedRgn region(NewRgn());
  SetRectRgn(region.get(), 100, 50, 130, 66);
  FrameRgn(region.get());
  const PolyHandle polygon = makePolygon();
  FramePolygon(polygon);
  DisposePolygon(polygon);
}

void write(CGrafPtr) {
  constexpr Rect box{10, 100, 80, 180}, field{50, 4, 70, 90};
  MoveTo(4, 20);
  DrawText("Plain", 0, 5);
  MoveTo(4, 40);
  DrawUnicodeText(u"Unicode", 7);
  MoveTo(4, 90);
  DrawScaledUnicodeText(u"Scaled", 6, {3, 3}, {2, 2});
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, "In a box", encodingUTF8));
  DrawThemeTextBox(text, themeSystemFont, &box);
  const TEHandle edit = TENew(&field, &field);
  // Setting the text does not draw it yet. TEUpdate does, and TEScroll then moves what is there by
  // 10 to the right.
  TESetText("Edited", 6, edit);
  TEUpdate(&field, edit);
  TEScroll(10, 0, edit);
  TEDispose(edit);
  constexpr Rect lower{70, 4, 90, 70};
  TETextBox("Right", 5, &lower, flushRight);
}

void drawTheme(CGrafPtr) {
  constexpr Rect button{10, 10, 30, 90}, frame{40, 10, 90, 90}, line{50, 100, 52, 190},
      sign{10, 110, 42, 142};
  constexpr ThemeButtonInfo info{themeActive, 1, 0};
  DrawThemeButton(&button, themePushButton, &info, nullptr, nullptr, 0);
  DrawThemeListBoxFrame(&frame, themeActive);
  DrawThemeSeparator(&line, themeActive);
  // What is not set below stays zero, so that the value 50 of 100 fills half of the bar.
  ThemeTrackDrawInfo track{};
  track.kind = themeProgressBar;
  track.bounds = {60, 100, 74, 190};
  track.maximum = 100;
  track.value = 50;
  track.attributes = trackIsHorizontal;
  track.state = themeActive;
  DrawThemeTrack(&track);
  IconRef caution = nullptr;
  EXPECT_EQ(GetIconRef(0, 'hlds', 'caut', &caution), noErr);
  PlotIconRef(&sign, caution);
  // GetIconRef has handed out a reference, which has to be given back.
  ReleaseIconRef(caution);
}

// --- Images

template <GWorldPtr& from, const Rect& to, std::int16_t mode>
void copy(CGrafPtr port) {
  // The operation colour weighs the two sides in blendMode: about half of the picture and half of
  // what was there.
  SetPortOpColor(port, &half);
  CopyBits(pixelsOf(from), pixelsOf(port), &image, &to, mode, nullptr);
  // CopyBits returns nothing, so its error has to be asked for afterwards.
  EXPECT_EQ(GVError(), noErr);
}
// Takes the same arguments as copy. As template arguments they leave a plain function that fits
// the pointer in WayToDraw, and since the world is passed by reference, it is looked up when the
// way draws, not when the table is made.
template <GWorldPtr& from, const Rect& to, std::int16_t mode>
void copyByCodec(CGrafPtr port) {
  SetPortOpColor(port, &half);
  CodecCopyBits(pixelsOf(from), pixelsOf(port), &image, &to, mode, nullptr);
  EXPECT_EQ(GVError(), noErr);
}

void scroll(CGrafPtr port) {
  // The place moved down by 6 rows. Source and destination share 34 of their 40 rows in the same
  // pixels, so a copy in the wrong order would repeat rows.
  constexpr Rect lower{26, 30, 66, 90};
  CopyBits(pixelsOf(picture), pixelsOf(port), &image, &place, copyMode, nullptr);
  CodecCopyBits(pixelsOf(port), pixelsOf(port), &place, &lower, copyMode, nullptr);
}

void copyThroughMasks(CGrafPtr port) {
  constexpr Rect beside{20, 100, 60, 160};
  // A row of 60 pixels takes 60 bits, which is 8 bytes with the row rounded up, and there are 40
  // rows. All bits are set, so the mask lets the whole image through. The BitMap only points into
  // the string, which has to outlive the calls.
  std::string ones(40 * 8, '\xFF');
  const BitMap mask{ones.data(), 8, image};
  CopyMask(pixelsOf(picture), &mask, pixelsOf(port), &image, &image, &place);
  CopyDeepMask(pixelsOf(picture), pixelsOf(picture), pixelsOf(port), &image, &image, &beside, copyMode,
               nullptr);
}

void decompress(CGrafPtr port) {
  EXPECT_EQ(DecompressImage(*data, description, GetPortPixMap(port), &image, &place, copyMode, nullptr),
            noErr);
}
void decompressElsewhere(CGrafPtr port) {
  // Makes the picture's world current, so that the destination is known from the pixel map alone.
  // The port is not set back here; the caller does that before the next way.
  SetGWorld(picture, nullptr);
  EXPECT_EQ(DecompressImage(*data, description, GetPortPixMap(port), &image, &larger, copyMode, nullptr),
            noErr);
}
void decompressThroughMatte(CGrafPtr port) {
  const MatrixRecord matrix = toPlace();
  // The picture serves as the matte as well, with its whole area.
  EXPECT_EQ(FDecompressImage(*data, description, GetPortPixMap(port), &image, &matrix, copyMode, nullptr,
                             GetPortPixMap(picture), &image, usualQuality, nullptr, 0, nullptr, nullptr),
            noErr);
}

void drawPixels(CGrafPtr) {
  constexpr Rect beside{20, 100, 60, 160};
  // This PixMap carries compressed data with its description in place of plain pixels, which
  // StdPix then decompresses. StdBits gets the plain pixels and draws beside it.
  PixMap compressed{};
  EXPECT_EQ(SetCompressedPixMapInfo(&compressed, description, *data, dataSize(), nullptr, nullptr), noErr);
  const MatrixRecord matrix = toPlace();
  StdPix(&compressed, &image, &matrix, copyMode, nullptr, nullptr, nullptr, 0);
  EXPECT_EQ(GVError(), noErr);
  StdBits(pixelsOf(picture), &image, &beside, copyMode, nullptr);
}

void drawFrame(CGrafPtr port) {
  ICMSequence sequence = nullptr;
  const MatrixRecord matrix = toPlace();
  EXPECT_EQ(DecompressSequenceBegin(&sequence, description, port, nullptr, nullptr, &matrix, copyMode,
                                    nullptr, 0, usualQuality, nullptr),
            noErr);
  // The sequence has got its port and matrix at the beginning; a frame brings nothing but its
  // data.
  EXPECT_EQ(DecompressSequenceFrameS(sequence, *data, dataSize(), 0, nullptr, nullptr), noErr);
  CDSequenceEnd(sequence);
}

void import(CGrafPtr port) {
  const FSSpec file = fileNamed("picture.pct");
  ComponentInstance importer = nullptr;
  // Without an importer the assertion leaves the function, as the calls below need one.
  ASSERT_EQ(GetGraphicsImporterForFile(&file, &importer), noErr);
  EXPECT_EQ(GraphicsImportSetGWorld(importer, port, nullptr), noErr);
  EXPECT_EQ(GraphicsImportSetBoundsRect(importer, &place), noErr);
  EXPECT_EQ(GraphicsImportDraw(importer), noErr);
  CloseComponent(importer);
}

void drawTrimmed(CGrafPtr) {
  constexpr Rect beside{20, 100, 60, 160};
  const OwnedRgn mask(NewRgn());
  // In the port's coordinates, from 50 to 130 across and from 20 to 50 down. It keeps the columns
  // from 50 on of the first picture, up to 130 of the second, and the upper 30 rows of both.
  SetRectRgn(mask.get(), 50, 20, 130, 50);
  EXPECT_EQ(DrawTrimmedPicture(recording, &place, mask.get(), ditherAsRecorded, nullptr), noErr);
  EXPECT_EQ(DrawTrimmedPictureFile(pictureFile, &beside, mask.get(), ditherAsRecorded, nullptr), noErr);
}

// --- Films

class TwoTracks {
 public:
  // The members are initialized in the order of their declaration, so the movie is there before
  // its tracks. The front track has layer -1, and lower layers lie in front: in the port blue
  // covers the columns 50 to 90 and leaves red from 30 to 50.
  explicit TwoTracks(CGrafPtr port)
      : movie(NewMovie(newMovieActive)),
        back_(movie, 'vide', {0, 0, 40, 60}),
        front(movie, 'vide', {0, 20, 40, 60}, -1) {
    back_.add({red}, 600);
    front.add({blue}, 600);
    SetMovieBox(movie, &place);
    SetMovieGWorld(movie, port, nullptr);
  }
  // The body runs before the members are destroyed, so the tracks outlive the movie that plays
  // them.
  ~TwoTracks() { DisposeMovie(movie); }
  TwoTracks(const TwoTracks&) = delete;
  TwoTracks& operator=(const TwoTracks&) = delete;

  void draw() const {
    for (int i = 0; i < 3; ++i) {
      // Marks the movie as to be redrawn; MoviesTask then does the drawing.
      UpdateMovie(movie);
      MoviesTask(movie, 0);
    }
  }

  const Movie movie;

 private:
  const MemoryTrack back_;

 public:
  const MemoryTrack front;
};

void playMixed(CGrafPtr port) {
  // Declared before the film and so destroyed after it, since the movie draws into this world.
  const OwnedWorld buffer = newLayer();
  const TwoTracks film(port);
  // Mixes the blue track in front with the red one behind it, so that both have to be put together
  // before they reach the port.
  MediaSetGraphicsMode(GetMediaHandler(film.front.media), blendMode, &half);
  SetMovieBufferGWorld(film.movie, buffer.get(), nullptr);
  film.draw();
}

void playText(CGrafPtr port) {
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack track(movie, 'text', {0, 0, 90, 180});
  BeginMediaEdits(track.media);
  EXPECT_EQ(TextMediaAddTextSample(GetMediaHandler(track.media), "Subtitle", 8, 0, 24, 0, &red, &white, 0,
                                   nullptr, 0, 0, 0, 0, nullptr, 600, nullptr),
            noErr);
  EndMediaEdits(track.media);
  // The sample is in the media by now, but the track shows it only once its 600 units are
  // inserted. The rate 0x10000 is 1.0 as a 16.16 fixed-point number.
  EXPECT_EQ(InsertMediaIntoTrack(track.track, 0, 0, 600, 0x10000), noErr);
  SetMovieGWorld(movie, port, nullptr);
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  DisposeMovie(movie);
}

void drawController(CGrafPtr port) {
  const TwoTracks film(port);
  const ComponentInstance controller = NewMovieController(film.movie, &larger, 0);
  MCDraw(controller, 0);
  MCIdle(controller);
  // The controller has to go before the film, whose destructor disposes of the movie.
  DisposeMovieController(controller);
}

void drawSprite(CGrafPtr port) {
  const OwnedWorld layer = newLayer();
  SpriteWorld world = nullptr;
  EXPECT_EQ(NewSpriteWorld(&world, port, layer.get(), &blue, nullptr), noErr);
  const MatrixRecord matrix = toPlace();
  Sprite sprite = nullptr;
  EXPECT_EQ(NewSprite(&sprite, world, description, *data, &matrix, true, 0), noErr);
  // Puts background and sprite together in the layer and brings them to the port. Disposing of the
  // sprite world takes the sprite along.
  EXPECT_EQ(SpriteWorldIdle(world, 0, nullptr), noErr);
  DisposeSpriteWorld(world);
}

void waitForStream(CGrafPtr port) {
  KMSStatusHandler handler = 0;
  EXPECT_EQ(KMSStatusHNewHandler(0, &handler), noErr);
  // The sizes are 16.16 fixed-point numbers, 180.0 wide and 90.0 high, and fit into the canvas.
  KMSStatusHSetDimensions(handler, 180 * 0x10000, 90 * 0x10000);
  KMSStatusHSetGWorld(handler, port, nullptr);
  KMSStatusHSetCurrentStatus(handler, 1, "Connecting", 0, nullptr);
  KMSStatusHIdle(handler, nullptr);
  KMSStatusHDisposeHandler(handler);
}

}  // namespace

// The table is made at the first call and stays until the program ends, so references into it
// remain valid. It holds functions, not pictures, and thus serves each ThingsToDraw that comes.
const std::vector<WayToDraw>& waysToDraw() {
  static const std::vector<WayToDraw> ways{
      {"filled shapes", place, fill},
      {"lines", canvas, drawLines},
      {"texts", canvas, write},
      {"the theme", canvas, drawTheme},
      {"CopyBits", place, copy<picture, place, copyMode>},
      {"CopyBits, enlarged", larger, copy<picture, larger, ditherMode>},
      {"CopyBits, mixed", place, copy<picture, place, blendMode>},
      {"CopyBits of video", place, copy<video, place, copyMode>},
      {"CopyMask and CopyDeepMask", place, copyThroughMasks},
      {"CodecCopyBits", place, copyByCodec<picture, place, copyMode>},
      {"CodecCopyBits, enlarged", larger, copyByCodec<picture, larger, ditherMode>},
      {"CodecCopyBits, mixed", place, copyByCodec<picture, place, blendMode>},
      {"CodecCopyBits of video", place, copyByCodec<video, place, copyMode>},
      {"CodecCopyBits within the port", place, scroll},
      {"DecompressImage", place, decompress},
      {"DecompressImage into a port that is not the current one", larger, decompressElsewhere},
      {"FDecompressImage", place, decompressThroughMatte},
      {"StdPix and StdBits", canvas, drawPixels},
      {"an image sequence", place, drawFrame},
      {"a graphics importer", place, import},
      {"DrawPicture", place, [](CGrafPtr) { DrawPicture(recording, &place); }},
      {"DrawPictureFile", place,
       [](CGrafPtr) { EXPECT_EQ(DrawPictureFile(pictureFile, &place, nullptr), noErr); }},
      {"DrawTrimmedPicture", canvas, drawTrimmed},
      {"a film", place, [](CGrafPtr port) { TwoTracks(port).draw(); }},
      {"a film that is put together in a client's world", place, playMixed},
      {"a text track", canvas, playText},
      {"a film's poster", place, [](CGrafPtr port) { ShowMoviePoster(TwoTracks(port).movie); }},
      {"a controller", larger, drawController},
      {"a sprite", canvas, drawSprite},
      {"an error", canvas,
       [](CGrafPtr port) {
         // The result tells whether the message could be drawn; noCodec is the error that it
         // shows.
         EXPECT_EQ(KMDrawErrorIntoGWorld(port, nullptr, nullptr, noCodec, nullptr), noErr);
       }},
      {"a stream that connects", canvas, waitForStream},
  };
  return ways;
}

// Only one of these can be there at a time, as a second would overwrite the variables of the
// first.
ThingsToDraw::ThingsToDraw() {
  picture = makePicture(32);
  video = makePicture('2vuy');
  const PixMapHandle pixels = GetPortPixMap(picture);
  EXPECT_EQ(MakeImageDescriptionForPixMap(pixels, &description), noErr);
  // Whole rows are copied, including padding if there is any, because the description is made from
  // the same pixel map.
  const Size size = KMGetPixMapHandleRowBytes(pixels) * image.bottom;
  data = QRMemNewHandle(size);
  std::copy_n(GetPixBaseAddr(pixels), size, *data);

  // Making the video has left its world current. What is drawn until ClosePicture goes into the
  // recording, here a compressed image.
  SetGWorld(picture, nullptr);
  recording = OpenPicture(&image);
  DecompressImage(*data, description, pixels, &image, &image, copyMode, nullptr);
  ClosePicture();
  const auto recorded = reinterpret_cast<Handle>(recording);
  // A picture file begins with 512 bytes that are no part of the picture; after them follows what
  // the handle holds.
  const std::string bytes =
      std::string(512, '\0').append(*recorded, static_cast<std::size_t>(GetHandleSize(recorded)));
  FSSpec file = fileNamed("picture.pct");
  EXPECT_EQ(FSReplaceData(&file, bytes.data(), static_cast<Size>(bytes.size()), false), noErr);
  // Stays open until the destructor, as DrawPictureFile and DrawTrimmedPictureFile read from it.
  EXPECT_EQ(FSpOpenDF(&file, openForReading, &pictureFile), noErr);
}

ThingsToDraw::~ThingsToDraw() {
  FSCloseFork(pictureFile);
  KillPicture(recording);
  QRMemDisposeHandle(data);
  QRMemDisposeHandle(reinterpret_cast<Handle>(description));
  DisposeGWorld(picture);
  DisposeGWorld(video);
}
