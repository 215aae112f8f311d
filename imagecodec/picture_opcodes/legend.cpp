// The text that a picture shows where the codec for one of its images is missing.
#include <algorithm>
#include <string_view>

#include "foundation/resource_file.h"
#include "host/grevel/text.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "imagecodec/picture_opcodes/format.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"
#include "kinemo/matrices.h"

// Nothing here asks for memory: the legend is written where no exception may pass.
namespace {

constexpr std::int16_t strings = -19132;
enum StringIndex : std::int16_t { messageString = 1, fontString = 4, sizeString = 5 };
constexpr int lineCount = 3;
constexpr std::size_t longestLine = 255;

// A buffer that is large enough for what goes into it.
template <std::size_t room>
class Buffer {
 public:
  void put(std::string_view bytes) { size_ += bytes.copy(bytes_ + size_, room - size_); }
  template <typename... Numbers>
  void put(std::uint16_t first, Numbers... more) {
    for (const int number : {int{first}, int{more}...}) {
      const Big<std::uint16_t> stored = static_cast<std::uint16_t>(number);
      put({reinterpret_cast<const char*>(&stored), sizeof stored});
    }
  }
  std::string_view view() const { return {bytes_, size_}; }

 private:
  char bytes_[room];
  std::size_t size_ = 0;
};

// The message, with the codec's name in the place of "^0".
using Message = Buffer<255 + 31>;
void putMessage(const ImageDescription& image, Message& message) {
  Str255 text;
  if (KMGetDorvikIndString_priv(strings, messageString, 0, text) != noErr) return;
  const std::string_view whole = charactersOf(text);
  const std::size_t place = whole.find("^0");
  message.put(whole.substr(0, place));
  if (place == whole.npos) return;
  message.put(charactersOf(image.name).substr(0, sizeof image.name - 1));
  message.put(whole.substr(place + 2));
}

void cutIntoLines(std::string_view text, std::string_view* lines) {
  for (int i = 0; i < lineCount; ++i) {
    const std::size_t end = i < lineCount - 1 ? text.find_first_of(std::string_view("\r\0", 2)) : text.npos;
    lines[i] = text.substr(0, std::min(end, longestLine));
    text = end == text.npos ? std::string_view() : text.substr(end + 1);
  }
}

void chooseFont(TextSettings* settings) {
  *settings = {legendFont, plainFace, 12, settings->mode};
  Str255 text;
  if (KMGetDorvikIndString_priv(strings, fontString, 0, text) != noErr || text[0] == 0) return;
  settings->font = GetFNum(text);
  std::int32_t size = 0;
  if (KMGetDorvikIndString_priv(strings, sizeString, 0, text) != noErr || text[0] == 0) return;
  StringToNum(text, &size);
  settings->size = static_cast<std::int16_t>(std::clamp(size, 1, 255));
}

}  // namespace

void putLegend(const ImageDescription& image, const Placement& place) {
  Message message;
  std::string_view lines[lineCount];
  putMessage(image, message);
  cutIntoLines(message.view(), lines);

  // The widest line fills the width of the image, unless there is room for all of them.
  Rect on = place.from;
  TransformRect(place.matrix, &on, nullptr);
  const int width = on.right - on.left;
  CGrafPtr port;
  GetPort(&port);
  TextSettings before;
  GetPortText(port, &before);
  TextSettings settings = before;
  chooseFont(&settings);
  SetPortText(port, &settings);
  int widths[lineCount], widest = std::max(width, 1);
  for (int i = 0; i < lineCount; ++i) {
    widths[i] = TextWidth(lines[i].data(), 0, static_cast<std::int16_t>(lines[i].size()));
    widest = std::max(widest, widths[i]);
  }
  SetPortText(port, &before);

  PenState pen;
  GetPenState(&pen);
  Buffer<49 + lineCount*(longestLine + 1)> out;
  out.put(0x0007, pen.size.v, pen.size.h);
  out.put(0x0003, settings.font);
  out.put(0x0004, 0);
  out.put(0x000D, settings.size);
  out.put(0x0010, width, width, widest, widest);
  const int step = settings.size * width / widest;
  for (int i = 0; i < lineCount; ++i) {
    const int v = (on.top + on.bottom) / 2 + (i - 1) * step,
              h = on.left + (width - width * widths[i] / widest) / 2;
    out.put(0x0028, v, h);
    const char count = static_cast<char>(lines[i].size());
    out.put({&count, 1});
    out.put(lines[i]);
    if (lines[i].size() % 2 == 0) out.put({"", 1});
  }

  // Who can decompress the image skips all of this by its length, which counts the last opcode too.
  constexpr std::int16_t legendMark = 174;
  const Big<std::int16_t> head[] = {legendMark, static_cast<std::int16_t>(out.view().size() + 2)};
  PutPicOp(penSizeOpcode);
  TVPutPicData(head, sizeof head);
  TVPutPicData(out.view().data(), static_cast<std::int64_t>(out.view().size()));
  PutPicOp(nothingOpcode);
}
