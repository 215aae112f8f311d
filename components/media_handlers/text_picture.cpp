// Pictures of texts, as large as they are seen.
#include <algorithm>
#include <cmath>
#include <vector>

#include "adding_texts.h"
#include "host/cut.h"
#include "host/fast_loop.h"
#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "host/mirel/owned.h"
#include "kinemo/matrices.h"
#include "kinemo/tracks.h"
#include "text_page.h"

namespace {

constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF};

// The size in which the track is seen, in pixels of the display. Where it is turned, that of its sides.
Point seenSize(const MediaHandler& handler, Point track) {
  const MatrixRecord& matrix = handler.display.matrix;
  constexpr double largest = 8192;
  const CGrafPtr port = handler.display.output.context() ? nullptr : handler.display.port;
  const int fineness = IsValidPort(port) ? GetFinePixels(*GetPortPixMap(port), nullptr) : 1;
  const auto side = [&](int length, double a, double b) {
    return std::clamp(fineness * length * std::hypot(a, b) / 65536, 1.0, largest);
  };
  const double height = side(track.v, matrix.c, matrix.d), width = side(track.h, matrix.a, matrix.b);
  // A text can be much larger than the part of it that is seen.
  double most = 4096.0 * 4096;
  if (IsValidPort(port)) {
    const Rect& shown = (*GetPortPixMap(port))->bounds;
    most =
        std::max(most, 1.0 * fineness * fineness * (shown.bottom - shown.top) * (shown.right - shown.left));
  }
  const double scale = std::min(std::sqrt(most / (height * width)), 1.0);
  return {cut(std::lround(std::max(scale * height, 1.0))), cut(std::lround(std::max(scale * width, 1.0)))};
}

bool leavesOutBackground(const MediaHandler& handler, const TextLook& look) {
  // Whoever mixes the pictures leaves it out by its colour.
  if ((handler.graphicsMode & ~ditherMode) != transparentMode || handler.display.isMixedByMovie) return false;
  return look.hasNoBackground || handler.opColor == RGBColor(look.description.background);
}

// Draws the page, of which the picture shows the part from a corner on.
void draw(const TextPage& page, const RGBColor& background, Point seen, Point corner,
          const Picture& picture) {
  const SavedWorld saved;
  SetGWorld(picture.world(), nullptr);
  RGBBackColor(&background);
  const Rect all = picture.bounds();
  EraseRect(&all);
  page.draw({cut(-corner.v), cut(-corner.h), cut(seen.v - corner.v), cut(seen.h - corner.h)});
}

// Means over a stretch of so many values on each side, of `count` that lie `step` apart.
FAST_LOOP void blur(const std::uint8_t* from, std::uint8_t* to, int count, std::ptrdiff_t step, int reach) {
  const int whole = 2 * reach + 1;
  int sum = 0;
  for (int i = 0; i < std::min(reach, count); ++i) sum += from[i * step];
  for (int i = 0; i < count; ++i) {
    if (i + reach < count) sum += from[(i + reach) * step];
    to[i * step] = static_cast<std::uint8_t>(sum / whole);
    if (i >= reach) sum -= from[(i - reach) * step];
  }
}

// Turns what was drawn on black into letters by themselves, with a soft edge that sets them off from whatever
// lies behind. What shows through them is the difference to the same on white.
void cutOut(const Picture& onWhite, int edge, bool hasDarkLetters, const Picture& picture) {
  const Rect all = picture.bounds();
  const int width = all.right, height = all.bottom;
  std::vector<std::uint8_t> letters(static_cast<std::size_t>(width) * static_cast<std::size_t>(height)),
      blurred(letters.size());
  for (int v = 0; v < height; ++v) {
    const std::uint8_t *dark = picture.row(v), *bright = onWhite.row(v);
    std::uint8_t* const row = &letters[static_cast<std::size_t>(v) * static_cast<std::size_t>(width)];
    for (int h = 0; h < width; ++h) {
      row[h] = static_cast<std::uint8_t>(std::clamp(255 - (bright[4 * h + 2] - dark[4 * h + 2]), 0, 255));
    }
  }
  for (int v = 0; v < height; ++v) {
    blur(letters.data() + std::ptrdiff_t{v} * width, blurred.data() + std::ptrdiff_t{v} * width, width, 1,
         edge);
  }
  std::vector<std::uint8_t> around(letters.size());
  for (int h = 0; h < width; ++h) blur(blurred.data() + h, around.data() + h, height, width, edge);
  for (int v = 0; v < height; ++v) {
    std::uint8_t* pixel = picture.row(v);
    const std::ptrdiff_t row = std::ptrdiff_t{v} * width;
    for (int h = 0; h < width; ++h, pixel += 4) {
      const int alpha = letters[static_cast<std::size_t>(row + h)];
      const int shade = (255 - alpha) * std::min(around[static_cast<std::size_t>(row + h)] * 5, 240) / 255;
      pixel[0] = static_cast<std::uint8_t>(alpha + shade);
      for (int i = 1; hasDarkLetters && i < 4; ++i) pixel[i] = static_cast<std::uint8_t>(pixel[i] + shade);
    }
  }
}

}  // namespace

OSErr renderText(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  OwnedHandle stored;
  TextLook look;
  Owned<MRStringRef> text;
  OSErr error = copySampleDescription(handler, shown.number, stored.out());
  if (error == noErr && !readTextLook(stored, &look)) error = paramErr;
  if (error == noErr) error = copyTextOf(handler, shown, text.out());
  if (error != noErr) return error;
  const std::u16string letters = lettersOf(text);
  const bool isMarked = handler->mark.time >= shown.start && handler->mark.time < shown.end;
  const TextMark mark = isMarked ? handler->mark : markIn(handler, shown);

  Fixed width = 0, height = 0;
  GetTrackDimensions(handler->display.track, &width, &height);
  const Point track{FixRound(height), FixRound(width)}, seen = seenSize(*handler, track);
  Picture desk;  // something to lay it out on
  error = desk.create(1, 1);
  if (error != noErr) return error;
  const SavedWorld saved;
  SetGWorld(desk.world(), nullptr);
  const TextPage page(letters, look, stylesIn(handler, shown, letters), mark, track);
  if (!leavesOutBackground(*handler, look)) {
    error = picture->create(seen.h, seen.v);
    if (error == noErr) draw(page, look.description.background, seen, {0, 0}, *picture);
    return error;
  }

  const int edge = std::max(page.letterSize() * seen.v / std::max<int>(page.frame().bottom, 1) / 10, 1);
  Rect part{0, 0, seen.v, seen.h};
  const bool isWhole = handler->display.matte.isSet();  // which is made for all of the track
  if (!isWhole) {
    Rect covered = page.covered();
    MapRect(&covered, &page.frame(), &part);
    InsetRect(&covered, cut(-2 * edge), cut(-2 * edge));
    if (!SectRect(&covered, &part, &part)) part = {0, 0, 1, 1};
  }
  Picture onWhite;
  error = picture->create(cut(part.right - part.left), cut(part.bottom - part.top));
  if (error == noErr) error = onWhite.create(cut(part.right - part.left), cut(part.bottom - part.top));
  if (error != noErr) return error;
  draw(page, black, seen, {part.top, part.left}, *picture);
  draw(page, white, seen, {part.top, part.left}, onWhite);
  const RGBColor color = look.description.color;
  cutOut(onWhite, edge, color.red + color.green + color.blue < 0x8000, *picture);
  picture->isCutOut = true;
  if (!isWhole) {
    const Rect all{0, 0, seen.v, seen.h}, onTrack{0, 0, track.v, track.h};
    MatrixRecord matrix;
    RectMatrix(&matrix, &all, &onTrack);
    picture->part = identityMatrix;
    TranslateMatrix(&*picture->part, part.left * 0x10000, part.top * 0x10000);
    ConcatMatrix(&matrix, &*picture->part);
  }
  return noErr;
}
