// Pictures in memory: drawing a movie, and saving what was drawn.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "host/cut.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/grevel/port_state.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/easy/errors.h"

namespace easy {

// A picture in memory. What is drawn between its making and its end goes there.
class Canvas {
 public:
  Canvas(int width, int height) {
    const Rect bounds = rectOf(0, 0, height, width);
    check(NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0));
    GetGWorld(&port_, &device_);
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
  }
  ~Canvas() {
    SetGWorld(port_, device_);
    DisposeGWorld(world_);
  }
  Canvas(const Canvas&) = delete;
  Canvas& operator=(const Canvas&) = delete;

  GWorldPtr world() const { return world_; }
  int width() const { return (*GetPortPixMap(world_))->bounds.right; }
  int height() const { return (*GetPortPixMap(world_))->bounds.bottom; }
  // The pixels of a row: alpha, red, green and blue, a byte each.
  const char* row(int y) const {
    const PixMapHandle pixels = GetPortPixMap(world_);
    return GetPixBaseAddr(pixels) + y * KMGetPixMapHandleRowBytes(pixels);
  }

 private:
  GWorldPtr world_ = nullptr;
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
};

// Draws text in UTF-8, of any script, in the middle of a place on the canvas that was made last, in its foreground colour
// (RGBForeColor), and in as many lines as it takes.
inline void drawText(const std::string& text, int size, const Rect& place, std::uint8_t face = plainFace) {
  const Owned<MRStringRef> string(MRStringCreateWithCString(nullptr, text.c_str(), encodingUTF8));
  if (!string) throw Error{paramErr, "", "A text that is to be drawn is not in UTF-8."};
  std::vector<UniChar> letters(static_cast<std::size_t>(MRStringGetLength(string)));
  MRStringGetCharacters(string, {0, MRStringGetLength(string)}, letters.data());

  const TextSettings look{systemFont, face, static_cast<std::int16_t>(size), 1};
  TextSettings before;
  FontMetrics font;
  CGrafPtr port = nullptr;
  GetPort(&port);
  GetPortText(port, &before);
  SetPortText(port, &look);
  GetFontMetrics(&font);

  const int width = place.right - place.left, height = font.ascent + font.descent + font.leading;
  std::vector<std::pair<const UniChar*, std::int32_t>> lines;
  for (const UniChar *first = letters.data(), *end = first + letters.size(); first < end;) {
    const UniChar* const paragraph = std::find(first, end, '\n');
    const auto rest = static_cast<std::int32_t>(paragraph - first);
    const std::int32_t count =
        rest == 0 ? 0 : std::max(UnicodeLineEnd(first, rest, 0, static_cast<std::int16_t>(width)), 1);
    lines.emplace_back(first, count);
    first += count;
    if (first == paragraph) ++first;
  }
  int y = (place.top + place.bottom - height * static_cast<int>(lines.size())) / 2 + font.ascent;
  for (auto [first, count] : lines) {
    while (count > 0 && first[count - 1] == ' ') --count;
    const int x = place.left + (width - UnicodeTextWidth(first, count)) / 2;
    MoveTo(static_cast<std::int16_t>(x), static_cast<std::int16_t>(y));
    DrawUnicodeText(first, count);
    y += height;
  }
  SetPortText(port, &before);
}

// What the movie shows at its present time, in the middle and as large as there is room. Where it shows nothing the canvas
// gets black, as a window does. One that is in a window goes on there. It becomes active, which a copied part is not yet.
inline void draw(Movie movie, const Canvas& canvas) {
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  MatrixRecord place;
  Rect box;
  const bool hasChanged = HasMovieChanged(movie);
  SetMovieActive(movie, true);
  GetMovieGWorld(movie, &port, &device);
  GetMovieMatrix(movie, &place);
  GetMovieBox(movie, &box);
  const double width = std::max(box.right - box.left, 1), height = std::max(box.bottom - box.top, 1);
  const double scale = std::min(canvas.width() / width, canvas.height() / height);
  const double left = (canvas.width() - width * scale) / 2, top = (canvas.height() - height * scale) / 2;
  box = rectOf(std::lround(top), std::lround(left), std::lround(top + height * scale),
               std::lround(left + width * scale));
  const SavedWorld saved;
  SetGWorld(canvas.world(), nullptr);
  const SavedColors colors;
  constexpr RGBColor black{};
  RGBBackColor(&black);
  const Rect all = rectOf(0, 0, canvas.height(), canvas.width());
  EraseRect(&all);
  SetMovieGWorld(movie, canvas.world(), nullptr);
  SetMovieBox(movie, &box);
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  SetMovieMatrix(movie, &place);
  SetMovieGWorld(movie, port, device);
  if (!hasChanged) ClearMovieChanged(movie);  // it lies where it did
}

// Writes a file, or one in the place of another, which stays until all of the new one is on the disk.
inline void writeWhole(const std::string& path, const std::string& bytes) {
  if (!hasFolder(path)) throw Error{dirNFErr, path};
  std::error_code ignored;
  const std::filesystem::file_status there = std::filesystem::status(path, ignored);
  if (std::filesystem::is_directory(there)) throw Error{dupFNErr, path};
  if (std::filesystem::exists(there)) {
    std::ofstream file(path, std::ios::binary | std::ios::app);
    if (!file) throw Error{permErr, path};
    if (!std::filesystem::is_regular_file(there)) {  // another program that reads from /dev/stdout
      file << bytes;
      return finish(file, path);
    }
  }
  FSSpec place;
  const OSErr error = NativePathNameToFSSpec(path.c_str(), &place);
  check(error == fnfErr ? noErr : error, path);
  check(FSReplaceData(&place, bytes.data(), static_cast<Size>(bytes.size()), false), path);
}

// Until all of it is on the disk, a picture that was there stays.
inline void savePNG(const Canvas& canvas, const std::string& path) {
  const auto number = [](std::uint32_t value) {
    return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  };
  std::string file = "\x89PNG\r\n\x1A\n";
  const auto put = [&](const std::string& typeAndData) {
    std::uint32_t sum = ~0u;
    for (const char byte : typeAndData) {
      sum ^= static_cast<std::uint8_t>(byte);
      for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    file += number(static_cast<std::uint32_t>(typeAndData.size() - 4)) + typeAndData + number(~sum);
  };
  // Rows are not compressed. Each begins with a byte that says that it is no difference to another row, and lies in
  // blocks of so many bytes at most.
  constexpr std::size_t block = 0xFFFF;
  std::string data = "\x78\x01";
  std::uint32_t a = 1, b = 0;
  for (int y = 0; y < canvas.height(); ++y) {
    std::string row(1, '\0');
    for (int x = 0; x < canvas.width(); ++x) row.append(canvas.row(y) + 4 * x + 1, 3);
    for (const char byte : row) b = (b + (a = (a + static_cast<std::uint8_t>(byte)) % 65521)) % 65521;
    for (std::size_t first = 0; first < row.size(); first += block) {
      const std::string part = row.substr(first, block);
      const bool isLast = y + 1 == canvas.height() && first + part.size() == row.size();
      const auto size = static_cast<std::uint16_t>(part.size());
      data += {char(isLast), char(size), char(size >> 8), char(~size), char(~size >> 8)};
      data += part;
    }
  }
  put("IHDR" + number(static_cast<std::uint32_t>(canvas.width())) +
      number(static_cast<std::uint32_t>(canvas.height())) + std::string("\x08\x02\0\0\0", 5));
  put("IDAT" + data + number(b << 16 | a));
  put("IEND");
  writeWhole(path, file);
}

}  // namespace easy
