// Texts about sound for developers.
#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/plain_locale.h"
#include "host/system.h"
#include "kinemo/audio_info.h"

namespace {

// Gathers a text piece by piece, so that it can be written in one call and cut at a limit.
class Text {
 public:
  __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
    // vsnprintf takes the decimal point for %f from the locale, so this has to live through that
    // call.
    const PlainLocale plain;
    // One call adds at most 511 characters; vsnprintf cuts the rest and still ends the string.
    char part[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(part, sizeof part, format, arguments);
    va_end(arguments);
    text_ += part;
  }
  // As much as the limit lets through.
  void print(std::FILE* stream, std::size_t limit) const {
    std::fwrite(text_.data(), 1, std::min(text_.size(), limit), stream);
  }
  const std::string& get() const { return text_; }

 private:
  std::string text_;
};

using Number = unsigned long;

// The four characters of a code as a C string. Callers use it as a temporary inside an argument
// list, where it lives until `add` returns.
struct Letters {
  char text[5] = "";
  explicit Letters(OSType code) {
    // Big-endian order puts the first letter first in memory: 'lpcm' becomes l, p, c, m, and
    // text[4] stays 0.
    const Big<OSType> big = code;
    std::memcpy(text, &big, sizeof big);
  }
};

void describeSamples(Text& text, const AudioStreamBasicDescription& d) {
  // Interleaved stereo with 4 bytes a frame gives 4 / 2 = 2 bytes a sample. Without interleaving
  // the frame is not divided, and std::max prevents a division by a channel count of 0.
  const std::uint32_t channels =
      d.formatFlags & audioIsNonInterleaved ? 1 : std::max<std::uint32_t>(d.channelsPerFrame, 1);
  const std::uint32_t bytes = d.bytesPerFrame / channels, bits = d.bitsPerChannel;
  const bool isFloat = d.formatFlags & audioIsFloat, isPacked = d.formatFlags & audioIsPacked;
  // 24 bits in 4 bytes differ from 32, so without the packed and high-aligned flags the text goes
  // on with "unpacked in 4 bytes low-aligned". 16 bits in 2 bytes need neither remark.
  const bool tellsPacking = bytes * 8 != bits, tellsAlignment = bytes > 0 && (tellsPacking || bits % 8 != 0);
  const char* order = d.formatFlags & audioIsBigEndian ? " big-endian" : " little-endian";
  const char* sign = d.formatFlags & audioIsSigned ? " signed" : " unsigned";
  // Byte order is left out for single bytes, and the sign for floats. Number widens each value to
  // what %lu expects, which a variadic call does not do by itself.
  text.add("%lu-bit%s%s %s", Number{bits}, bytes > 1 ? order : "", isFloat ? "" : sign,
           isFloat ? "float" : "integer");
  if (tellsPacking || tellsAlignment) text.add(", ");
  if (tellsPacking) text.add("%s in %lu bytes", isPacked ? "packed" : "unpacked", Number{bytes});
  if (tellsAlignment) text.add("%s", d.formatFlags & audioIsAlignedHigh ? " high-aligned" : " low-aligned");
  text.add("%s\n", d.formatFlags & audioIsNonInterleaved ? ", deinterleaved" : "");
}

void addSMPTETime(Text& text, const SMPTETime& time) {
  static constexpr const char* types[] = {"24-frame",          "25-frame",    "30-frame drop",
                                          "30-frame non-drop", "29.97-frame", "29.97-frame drop"};
  text.add("\tmSMPTETime.mCounter = %llu\n", static_cast<unsigned long long>(time.counter));
  // A type beyond the table, 6 or more, gets no line.
  if (time.type < std::size(types)) text.add("\tmSMPTETime.mType = %s\n", types[time.type]);
  if (time.flags & 1) text.add("\t\tFull SMPTE time is valid\n");
  if (time.flags & 2) text.add("\t\tSMPTE time is running\n");
  text.add("\tmSMPTETime.mHours = %hd\n", time.hours);
  text.add("\tmSMPTETime.mMinutes = %hd\n", time.minutes);
  text.add("\tmSMPTETime.mSeconds = %hd\n", time.seconds);
  text.add("\tmSMPTETime.mFrames = %hd\n", time.frames);
}

// Lists only the times whose flag says they are valid. Each line ends in a newline, which
// SyslogPrintAudioTimeStamp relies on.
Text describe(const AudioTimeStamp& time) {
  Text text;
  text.add("AudioTimeStamp %p:\n", static_cast<const void*>(&time));
  if (time.flags & sampleTimeIsValid) text.add("\tmSampleTime = %f\n", time.sampleTime);
  if (time.flags & hostTimeIsValid)
    text.add("\tmHostTime = %llu\n", static_cast<unsigned long long>(time.hostTime));
  if (time.flags & rateScalarIsValid) text.add("\tmRateScalar = %f\n", time.rateScalar);
  if (time.flags & wordClockTimeIsValid)
    text.add("\tmWordClockTime = %llu\n", static_cast<unsigned long long>(time.wordClockTime));
  if (time.flags & smpteTimeIsValid) addSMPTETime(text, time.smpteTime);
  return text;
}

}  // namespace

void PrintBasicDescription(const AudioStreamBasicDescription* format, std::FILE* stream) {
  withoutExceptions([&] { PrintStreamBasicDescriptionWithFormat(format, stream, "", "KM ASBD: "); });
}

void PrintStreamBasicDescriptionWithFormat(const AudioStreamBasicDescription* format, std::FILE* stream,
                                           const char* indent, const char* label) {
  withoutExceptions([&] {
    if (!format) return;
    const AudioStreamBasicDescription& d = *format;
    Text text;
    text.add("%s%s ", indent, label);
    text.add("%2lu ch, %6.0f Hz, '%-4.4s' (0x%08lX) ", Number{d.channelsPerFrame}, d.sampleRate,
             Letters(d.format).text, Number{d.formatFlags});
    if (d.format == 'lpcm') {
      describeSamples(text, d);
    } else if (d.format == 'vlac' || d.format == 'flac') {
      // The flags serve as an index, with a filler at 0: 3 gives 24. Other values print no source
      // depth.
      static constexpr int bits[] = {0, 16, 20, 24, 32};
      if (d.formatFlags >= 1 && d.formatFlags <= 4) text.add("from %d-bit source", bits[d.formatFlags]);
      text.add("\n");
    } else {
      text.add("%lu bits/channel, %lu bytes/packet, %lu frames/packet, %lu bytes/frame\n",
               Number{d.bitsPerChannel}, Number{d.bytesPerPacket}, Number{d.framesPerPacket},
               Number{d.bytesPerFrame});
    }
    // A longer text loses its end, newline included.
    text.print(stream, 256);
  });
}

void PrintAudioChannelLayout(const AudioChannelLayout* layout, std::FILE* stream, const char* indent,
                             const char* label) {
  withoutExceptions([&] {
    if (!layout) return;
    Text text;
    // Splits the tag into its two halves: 0x650002 is printed as (101L<<16) | 2.
    text.add("%s%s Tag=(%luL<<16) | %lu, ", indent, label, Number{layout->tag >> 16},
             Number{layout->tag & 0xFFFF});
    if (layout->tag == audioLayoutByBitmap) {
      text.add("Using Bitmap:0x%lX\n", Number{layout->bitmap});
    } else {
      text.add("Num Chan Descs=%lu\n", Number{layout->count});
      // `count` descriptions must really follow the layout, as nothing else bounds the loop.
      for (std::uint32_t i = 0; i < layout->count; ++i) {
        const AudioChannelDescription& channel = layout->descriptions()[i];
        text.add("%s\tLabel=%lu, Flags=0x%lX, [az=%f,el=%f,dist=%f]\n", indent, Number{channel.label},
                 Number{channel.flags}, static_cast<double>(channel.coordinates[0]),
                 static_cast<double>(channel.coordinates[1]), static_cast<double>(channel.coordinates[2]));
      }
    }
    // Not cut, because the length grows with the number of channels.
    text.print(stream, text.get().size());
  });
}

void PrintAudioTimeStamp(const AudioTimeStamp* time, std::FILE* stream) {
  withoutExceptions([&] {
    // Cut at 512 bytes, while SyslogPrintAudioTimeStamp sends the whole text.
    if (time) describe(*time).print(stream, 512);
  });
}

void SyslogPrintAudioTimeStamp(const AudioTimeStamp* time) {
  withoutExceptions([&] {
    if (!time) return;
    constexpr int notice = 5;
    const std::string text = describe(*time).get();
    // Makes one log entry of each line, without its newline; `end + 1` steps over it. Text behind
    // the last newline would be dropped.
    for (std::size_t at = 0, end; (end = text.find('\n', at)) != std::string::npos; at = end + 1) {
      SystemLog(notice, text.substr(at, end - at).c_str());
    }
  });
}

void PrintAudioBufferList(const AudioBufferList* list, std::FILE* stream) {
  withoutExceptions([&] {
    if (!list) return;
    constexpr std::size_t limit = 256;
    Text text;
    text.add("BufferList %p:\n", static_cast<const void*>(list));
    // Adding stops once the limit is reached, so a huge count costs little; print may still cut
    // the last entry.
    for (std::uint32_t i = 0; i < list->count && text.get().size() < limit; ++i) {
      const AudioBuffer& buffer = list->buffers[i];
      text.add("\tmBuffer[%lu]:\n\t\tmNumberChannels = %lu\n\t\tmDataByteSize = %lu\n\t\tmData = %p\n",
               Number{i}, Number{buffer.channels}, Number{buffer.size}, buffer.data);
    }
    text.print(stream, limit);
  });
}

void PrintMagicCookie(const void* cookie, std::FILE* stream, std::uint32_t size, const char* indent,
                      const char* label) {
  withoutExceptions([&] {
    if (!cookie || size == 0) return;
    constexpr std::size_t limit = 512;
    const auto* const bytes = static_cast<const char*>(cookie);
    Text text;
    text.add("%s%s (size = %lu)", indent, label, Number{size});
    std::uint32_t at = 0;
    // Whole words first, four to a line. A size of 10 gives two words, at 0 and 4, and leaves
    // bytes 8 and 9 to the code below.
    for (; at + 4 <= size && text.get().size() < limit; at += 4) {
      if (at % 16 == 0) text.add("\n%s\t", indent);
      Big<std::uint32_t> word;
      // Copied because the cookie need not be aligned. The bytes count as big-endian, so 00 00 00
      // 24 prints as 0x00000024.
      std::memcpy(static_cast<void*>(&word), bytes + at, sizeof word);
      text.add("0x%08lX ", Number{word});
    }
    // One to three bytes can be left when the size ended the loop; when the limit ended it, they
    // are skipped.
    if (at < size && text.get().size() < limit) {
      text.add("0x");
      for (; at < size; ++at) text.add("%02hhX", static_cast<unsigned char>(bytes[at]));
    }
    text.add("\n");
    text.print(stream, limit);
  });
}

void PrintHALDeviceDataSources(const OSType* sources, std::uint32_t count, std::FILE* stream) {
  withoutExceptions([&] {
    if (!sources) return;
    Text text;
    text.add("DataSource List %p:\n", static_cast<const void*>(sources));
    for (std::uint32_t i = 0; i < count; ++i) text.add("\t%.4s\n", Letters(sources[i]).text);
    text.print(stream, text.get().size());
  });
}
