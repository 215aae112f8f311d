// What users read about a sound format.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>

#include "foundation/resource_file.h"
#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "host/text_tools.h"
#include "output/sound_descriptions.h"

namespace {

// The strings of the resource.
constexpr std::int16_t resourceID = -19093;
// Each value goes to KMGetDorvikIndString_priv as the index of a string, so it must match the
// position of that string in the resource. Lines and units carry the placeholder ^0; the summary
// has ^s, ^f, ^l and ^r.
enum StringIndex : std::int16_t {
  formatLine = 1,
  littleEndian = 2,
  bigEndian = 3,
  signedInteger = 4,
  unsignedInteger = 5,
  floatingPoint = 6,
  sampleSizeLine = 8,
  kilohertz = 9,
  channelsLine = 10,
  rateLine = 11,
  sampleBits = 13,
  monoSound = 14,
  stereoSound = 15,
  manyChannels = 16,
  inputPrefix = 21,
  outputPrefix = 22,
  bitRateLine = 26,
  summary = 27,
  kilobits = 30,
  bits = 31,
  recoveredRate = 32,
  estimatedBitRateLine = 43,
};

using Text = std::string;  // UTF-8

// An empty text stands both for a missing string and for one that cannot be converted, such as one
// that needs more than 511 bytes besides the closing zero.
Text textOf(MRStringRef string) {
  char buffer[512];
  return string && MRStringGetCString(string, buffer, sizeof buffer, encodingUTF8) ? buffer : "";
}
MRStringRef stringOf(const Text& text) {
  return MRStringCreateWithCString(nullptr, text.c_str(), encodingUTF8);
}

// The lookup yields a Pascal string in Roman encoding, which is turned into UTF-8 here. When it
// fails the text is empty, and callers carry on without it.
Text resourceText(std::int16_t index) {
  Str255 text;
  if (KMGetDorvikIndString_priv(resourceID, index, 0, text) != noErr) return {};
  return textOf(Owned(MRStringCreateWithPString(nullptr, text, encodingRoman)));
}

// Only the first occurrence is replaced. A text without the placeholder comes back unchanged.
Text replace(Text text, const char* placeholder, const Text& with) {
  const std::size_t at = text.find(placeholder);
  return at == Text::npos ? text : text.replace(at, std::strlen(placeholder), with);
}
Text fill(std::int16_t index, const Text& with) { return replace(resourceText(index), "^0", with); }

// A placeholder without a text goes together with what sets it off from the one before.
Text replaceInRow(const Text& text, const char* placeholder, const Text& with) {
  if (!with.empty()) return replace(text, placeholder, with);
  // The inner call takes the comma along: "a, ^f, ^l" without a text for ^f becomes "a, ^l". The
  // outer call removes a placeholder that has no comma before it, such as one at the start.
  return replace(replace(text, (Text(", ") + placeholder).c_str(), ""), placeholder, "");
}

Text trimmed(const Text& text) {
  constexpr char blanks[] = " \t\r\n";
  // A text of nothing but blanks must be caught here: npos as a starting position would make
  // substr throw.
  const std::size_t first = text.find_first_not_of(blanks);
  return first == Text::npos ? Text() : text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

// What the format service or a codec calls the format; else its code.
Text nameOf(OSType format) {
  AudioStreamBasicDescription description{};
  description.format = format;
  Owned<MRStringRef> name;
  std::uint32_t size = sizeof(MRStringRef);
  if (AudioFormatGetProperty('fnam', sizeof description, &description, &size, name.out()) == 0)
    return textOf(name);
  // The first component with a usable name wins, and 'sdec' is asked before 'adec'.
  for (OSType type : {'sdec', 'adec'}) {
    const ComponentDescription codec{type, format};
    const Component found = FindNextComponent(nullptr, &codec);
    const OwnedHandle text(found ? QRMemNewHandle(0) : nullptr);
    ComponentDescription info{};
    // The name arrives as a Pascal string, so a handle of one byte holds at most the length byte
    // and no name. When no component was found there is no handle either, and the same test moves
    // on to the next type.
    if (!text || GetComponentInfo(found, &info, text) != noErr || QRMemGetHandleSize(text) <= 1) continue;
    return textOf(Owned(MRStringCreateWithPString(
        nullptr, reinterpret_cast<ConstStr255Param>(*text.operator Handle()), encodingRoman)));
  }
  // Big stores the first letter in the first byte whatever the byte order of the processor, so the
  // letters can be read from left to right.
  const Big<OSType> code = format;
  char letters[4];
  std::memcpy(letters, &code, sizeof letters);
  // Those of WAVE files are mostly numbers.
  const auto isWritten = [](char letter) { return static_cast<unsigned char>(letter) >= ' '; };
  // One byte below the space is enough to show the code as a number: 'm', 's', 0, 0x55 becomes
  // 0x6D730055. That is ten characters and a closing zero, which fit into the twelve.
  if (!std::all_of(std::begin(letters), std::end(letters), isWritten)) {
    char number[12];
    std::snprintf(number, sizeof number, "0x%08X", static_cast<unsigned>(format));
    return number;
  }
  // The six bytes are the four letters and the two quotes around them. Reading them as Roman lets
  // codes with bytes above 127 become proper UTF-8.
  return textOf(Owned(
      MRStringCreateWithBytes(nullptr, ("'" + Text(letters, 4) + "'").c_str(), 6, encodingRoman, false)));
}

Text formatText(const SoundBasicProperties& p) {
  if (p.format == 0) return {};
  if (p.format != 'lpcm') return nameOf(p.format);
  const std::uint32_t flags = p.formatFlags;
  // Float is tested first, so a format that also has the signed flag is still called floating
  // point.
  Text text = resourceText(flags & audioIsFloat    ? floatingPoint
                           : flags & audioIsSigned ? signedInteger
                                                   : unsignedInteger);
  // Samples of 8 bits or fewer have no byte order to speak of.
  if (p.bitsPerChannel > 8) text += " " + resourceText(flags & audioIsBigEndian ? bigEndian : littleEndian);
  return text;
}

// A name for the channel layout in the description is preferred, as it says more than a number.
// Without a description, a layout or a name for it, the channel count decides.
Text channelsText(const SoundBasicProperties& p, SoundDescriptionHandle description) {
  const OwnedHandle layout(description ? QRMemNewHandle(0) : nullptr);
  if (layout && GetSoundDescriptionChannelLayout(description, layout) == noErr) {
    Owned<MRStringRef> name;
    std::uint32_t size = sizeof(MRStringRef);
    if (AudioFormatGetProperty('lonm', static_cast<std::uint32_t>(QRMemGetHandleSize(layout)),
                               *layout.operator Handle(), &size, name.out()) == 0) {
      return textOf(name);
    }
  }
  if (p.channelCount == 1) return resourceText(monoSound);
  if (p.channelCount == 2) return resourceText(stereoSound);
  return std::to_string(p.channelCount) + " " + resourceText(manyChannels);
}

// The result is empty for compressed formats. allLines relies on that to choose between sample
// size and bit rate.
Text sampleSizeText(const SoundBasicProperties& p) {
  if (p.format != 'lpcm' || p.bitsPerChannel == 0) return {};
  return fill(sampleBits, std::to_string(p.bitsPerChannel));
}

// Only the presence of the extension counts; its contents are released on return.
bool hasExtension(SoundDescriptionHandle description, OSType type) {
  OwnedHandle extension;
  return description && GetSoundDescriptionExtension_priv(description, extension.out(), type) == noErr;
}

Text rateText(const SoundBasicProperties& p, SoundDescriptionHandle description) {
  // Written as a negation so that NaN, for which each comparison is false, is turned away too.
  // Infinity needs the second test.
  if (!(p.sampleRate > 0) || !std::isfinite(p.sampleRate)) return {};
  Text number =
      textOf(Owned(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%.3f"), p.sampleRate / 1000)));
  NumberParts parts;
  // The format call is given no locale, so the point is put in by hand from the system's settings:
  // 44100 gives "44.100", and "44,100" where a comma is usual.
  if (const std::size_t point = number.find('.'); point != Text::npos && GetSystemNumberParts(&parts))
    number[point] = static_cast<char>(parts.tokens[decimalPointToken - 1]);
  const Text text = fill(kilohertz, number);
  // The finished text with its unit is set into a second string when the description has a 'reco'
  // extension.
  return hasExtension(description, 'reco') ? fill(recoveredRate, text) : text;
}

Text bitRateText(SoundDescriptionHandle description) {
  std::uint32_t rate = 0;
  if (!description ||
      KMSoundDescriptionGetProperty(description, 'sdes', 'brat', sizeof rate, &rate, nullptr) != noErr) {
    return {};
  }
  // Only whole thousands are shortened: 128000 is shown as 128 with the kilobits string, while
  // 1411200 keeps all its digits with the bits string.
  return rate >= 1000 && rate % 1000 == 0 ? fill(kilobits, std::to_string(rate / 1000))
                                          : fill(bits, std::to_string(rate));
}

Text allLines(const SoundBasicProperties& p, SoundDescriptionHandle description) {
  Text lines;
  // An empty piece leaves out its whole line, label included. The separator is written before a
  // line and not after it, so none is left over at the end.
  const auto add = [&](std::int16_t index, const Text& piece) {
    if (piece.empty()) return;
    if (!lines.empty()) lines += "\r";
    lines += fill(index, piece);
  };
  const Text sampleSize = sampleSizeText(p);
  add(formatLine, formatText(p));
  add(rateLine, rateText(p, description));
  add(sampleSizeLine, sampleSize);
  add(channelsLine, channelsText(p, description));
  // The bit rate takes the place of the sample size, so the two do not appear together. An 'estb'
  // extension only changes the label.
  if (sampleSize.empty())
    add(hasExtension(description, 'estb') ? estimatedBitRateLine : bitRateLine, bitRateText(description));
  return lines;
}

Text oneLine(const SoundBasicProperties& p, SoundDescriptionHandle description, OSType kind) {
  // A plain replace is used for ^s, so a comma before it would stay; blanks that it leaves at the
  // ends are trimmed below.
  Text text = replace(resourceText(summary), "^s", sampleSizeText(p));
  text = replaceInRow(text, "^f", formatText(p));
  text = replaceInRow(text, "^l", channelsText(p, description));
  text = trimmed(replaceInRow(text, "^r", rateText(p, description)));
  if (kind == 'sgti') return resourceText(inputPrefix) + " " + text;
  if (kind == 'sgto') return resourceText(outputPrefix) + " " + text;
  return text;
}

}  // namespace

// On success the caller owns the new string. Once text itself has been checked, each failure
// leaves *text NULL.
OSErr createTextualDescriptionFromBasicProperties(const SoundBasicProperties* properties, MRStringRef* text,
                                                  OSType kind, SoundDescriptionHandle description) {
  if (!text) return paramErr;
  *text = nullptr;
  if (!properties) return paramErr;
  SoundBasicProperties p = *properties;
  // Linear sound with nothing else filled in is described as 44.1 kHz, stereo, 16 bits, signed and
  // big-endian. A single field that is set keeps the properties as they came.
  if (p.format == 'lpcm' && p.sampleRate == 0 && p.channelCount == 0 && p.bitsPerChannel == 0 &&
      p.formatFlags == 0) {
    p = {'lpcm', 44100, 2, 16, audioIsSigned | audioIsBigEndian | audioIsPacked, 4, 1};
  }
  Text made;
  switch (kind) {
    case 'fstr':
      made = formatText(p);
      break;
    case 'lstr':
      made = channelsText(p, description);
      break;
    case 'sstr':
      made = sampleSizeText(p);
      break;
    case 'rstr':
      made = rateText(p, description);
      break;
    case 'bstr':
      made = bitRateText(description);
      break;
    case 'smtx':
      made = allLines(p, description);
      break;
    // These three kinds share one text without a prefix; the two below them get the input or the
    // output prefix from oneLine.
    case 'asum':
    case 'sdtx':
    case 'text':
    case 'sgti':
    case 'sgto':
      made = oneLine(p, description, kind);
      break;
    default:
      return paramErr;
  }
  *text = stringOf(made);
  // An empty text is still a success, for instance the sample size of a compressed format. Only a
  // string that could not be made counts as an error.
  return *text ? noErr : memFullErr;
}
