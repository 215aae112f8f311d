// FreeType draws the glyphs.
#ifdef HALDEN_HAS_FONTS
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "host/cut.h"
#include "host/grevel/fonts/fonts.h"
#include "host/grevel/fonts/machine_fonts.h"
#include "host/grevel/geometry.h"
#include "host/lasting.h"

namespace {

// NULL: the font cannot be read.
FT_Face faceOf(std::int32_t font) {
  // Made at the first call; if that fails, every font counts as unreadable from then on.
  static const FT_Library library = [] {
    FT_Library made = nullptr;
    return FT_Init_FreeType(&made) == 0 ? made : nullptr;
  }();
  static Lasting<std::unordered_map<std::int32_t, FT_Face>> faces;
  // The entry is made before the font is opened, so a failure stays as NULL and is not tried
  // again.
  const auto [place, isNew] = faces->try_emplace(font, nullptr);
  if (!isNew || !library) return place->second;
  // With the bytes that the letters were measured in: the file may have gone since.
  const MachineFont& of = machineFont(font);
  unsigned size = 0;
  // The reference to the blob is kept for good: FreeType does not copy the memory of a face, and
  // the faces stay in the table.
  const char* const bytes = hb_blob_get_data(hb_face_reference_blob(hb_font_get_face(of.shape)), &size);
  if (FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(bytes), size, of.index, &place->second) !=
      0)
    place->second = nullptr;
  return place->second;
}

// Draws the outline as weights from 0 to 255, in a picture just as large as its box within the
// limits. The outline itself is moved by this, so it has to be loaded anew for another drawing.
GlyphPicture drawOutline(FT_GlyphSlot slot, const Rect& limits) {
  FT_Outline& outline = slot->outline;
  FT_BBox box;
  FT_Outline_Get_CBox(&outline, &box);
  // FreeType counts upwards.
  const long left = std::max<long>(box.xMin >> 6, limits.left),
             right = std::min<long>((box.xMax + 63) >> 6, limits.right),
             top = std::max<long>(-((box.yMax + 63) >> 6), limits.top),
             bottom = std::min<long>(-(box.yMin >> 6), limits.bottom);
  if (left >= right || top >= bottom) return {};
  GlyphPicture picture{static_cast<int>(left),
                       static_cast<int>(top),
                       static_cast<int>(right - left),
                       static_cast<int>(bottom - top),
                       {},
                       {}};
  picture.weights.resize(std::size_t{1} * picture.width * picture.height);
  FT_Bitmap bitmap{};
  bitmap.width = static_cast<unsigned>(picture.width);
  bitmap.rows = static_cast<unsigned>(picture.height);
  bitmap.pitch = picture.width;
  bitmap.buffer = picture.weights.data();
  bitmap.pixel_mode = FT_PIXEL_MODE_GRAY;
  bitmap.num_grays = 256;
  // Brings the lower left corner of the picture to FreeType's origin, where the bitmap begins;
  // what lies beyond the bitmap is cut off.
  FT_Outline_Translate(&outline, -64 * left, 64 * bottom);
  FT_Outline_Get_Bitmap(slot->library, &outline, &bitmap);
  return picture;
}

// Pictures of emoji have one size, and are made as large as the text. Each pixel is the mean of those that it
// covers.
GlyphPicture drawColors(const FT_GlyphSlot slot, double across, double down, const Rect& limits) {
  const FT_Bitmap& from = slot->bitmap;
  const auto whole = [](double place) { return static_cast<int>(std::lround(place)); };
  GlyphPicture picture;
  // `bitmap_top` counts upwards from the baseline: 100 of 120 rows above it, at a `down` of 0.25,
  // give a top of -25 and a bottom of 5.
  const Rect place{cut(whole(-slot->bitmap_top * down)), cut(whole(slot->bitmap_left * across)),
                   cut(whole((static_cast<int>(from.rows) - slot->bitmap_top) * down)),
                   cut(whole((static_cast<int>(from.width) + slot->bitmap_left) * across))};
  Rect seen;
  if (!SectRect(&place, &limits, &seen)) return {};
  picture.left = seen.left;
  picture.top = seen.top;
  picture.width = seen.right - seen.left;
  picture.height = seen.bottom - seen.top;
  picture.colors.reserve(std::size_t{1} * picture.width * picture.height);
  const int width = std::max(place.right - place.left, 1), height = std::max(place.bottom - place.top, 1);
  // Counted from the whole picture's edge, not from the seen part's, so that cutting does not
  // change which pixels are covered.
  for (int v = seen.top - place.top; v < seen.bottom - place.top; ++v) {
    // 120 rows made into 30 give row 1 the rows 4 to 8, end excluded. When enlarging, both
    // quotients can be equal; the + 1 keeps one row, and `count` above zero.
    const int top = v * static_cast<int>(from.rows) / height,
              bottom = std::max((v + 1) * static_cast<int>(from.rows) / height, top + 1);
    for (int h = seen.left - place.left; h < seen.right - place.left; ++h) {
      const int left = h * static_cast<int>(from.width) / width,
                right = std::max((h + 1) * static_cast<int>(from.width) / width, left + 1);
      int sums[4]{};  // blue, green, red, alpha
      for (int y = top; y < bottom; ++y) {
        const std::uint8_t* const row = from.buffer + std::ptrdiff_t{y} * from.pitch;
        for (int i = 4 * left; i < 4 * right; ++i) sums[i & 3] += row[i];
      }
      const int count = (right - left) * (bottom - top);
      // FreeType's colors are already multiplied by alpha, so plain means are right at transparent
      // edges too.
      picture.colors.push_back(pixelOf(sums[2] / count, sums[1] / count, sums[0] / count, sums[3] / count));
    }
  }
  return picture;
}

void changeStyle(FT_Outline& outline, const MachineFont& font, LetterStyle style, const LetterSize& size) {
  // For 12 pixels, which are 768, this adds 32 across and 16 down: half a pixel and a quarter.
  if (style.face & boldFace && !font.isBold)
    FT_Outline_EmboldenXY(&outline, size.across / 24, size.down / 48);
  if (style.face & italicFace && !font.isItalic) {
    // In 16.16 numbers: each point moves right by a quarter of its height, and the baseline stays.
    constexpr FT_Matrix slant{0x10000, 0x4000, 0, 0x10000};
    FT_Outline_Transform(&outline, &slant);
  }
}

}  // namespace

// The picture has either weights or colors; it is empty when the font, the size or the glyph
// cannot be had.
GlyphPicture drawGlyph(const PlacedGlyph& glyph, LetterStyle style, const LetterSize& size, Point quarters,
                       const Rect& limits) {
  const FT_Face face = faceOf(glyph.font);
  if (!face) return {};
  double across = 1, down = 1;  // from the font's own size
  // Such a font is drawn in its first size and scaled afterwards: text of 16 pixels from pictures
  // of 128 gives 1024 / 8192 = 0.125.
  if (!FT_IS_SCALABLE(face)) {
    if (face->num_fixed_sizes == 0 || FT_Select_Size(face, 0) != 0) return {};
    across = size.across / static_cast<double>(face->available_sizes[0].x_ppem);
    down = size.down / static_cast<double>(face->available_sizes[0].y_ppem);
  } else if (FT_Set_Char_Size(face, size.across, size.down, 72, 72) != 0) {
    return {};
  }
  if (FT_Load_Glyph(face, glyph.number,
                    FT_LOAD_TARGET_LIGHT | (FT_HAS_COLOR(face) ? FT_LOAD_COLOR : FT_LOAD_NO_BITMAP)) != 0)
    return {};
  const FT_GlyphSlot slot = face->glyph;
  // In a font with colors an outline may stand for colored layers, which rendering blends into one
  // BGRA bitmap.
  if (slot->format == FT_GLYPH_FORMAT_OUTLINE && FT_HAS_COLOR(face))
    FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL);
  if (slot->format == FT_GLYPH_FORMAT_BITMAP && slot->bitmap.pixel_mode == FT_PIXEL_MODE_BGRA)
    return drawColors(slot, across, down, limits);
  if (slot->format != FT_GLYPH_FORMAT_OUTLINE) return {};
  changeStyle(slot->outline, machineFont(glyph.font), style, size);
  // A quarter is 16 of 64, downwards negative. This comes after the slant, which would turn a
  // shift downwards into one sideways as well.
  FT_Outline_Translate(&slot->outline, quarters.h * 16, quarters.v * -16);
  return drawOutline(slot, limits);
}
#endif
