// The statistics of a presentation as people read them.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/atoms.h"
#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/pascal_text.h"
#include "kinemo/error_numbers.h"
#include "streaming/statistics.h"

namespace {

// The strings with the names of units.
enum UnitsText : std::int16_t { percent = 1, framesPerSecond, bits, kilobits, megabits };
// The index goes straight into the string list, which is why the enumeration begins at 1.
std::string unitsText(UnitsText index) {
  constexpr std::int16_t strings = -18226;
  Str255 text{};
  dropError("without its text a piece is empty", KMGetDorvikIndString_priv(strings, index, 0, text));
  return stringOf(text);
}

// Cuts off what exceeds 63 characters. The longest list of numbers used here, four 16-bit values
// with commas, needs 27.
template <typename... Arguments>
std::string format(const char* pattern, Arguments... arguments) {
  char text[64];
  std::snprintf(text, sizeof text, pattern, arguments...);
  return text;
}

// What the parts of a statistic hold; the container does not change meanwhile.
struct Contents {
  KMAtomContainer container;
  KMAtom statistic;

  // The view points into the container itself, so it holds only until an atom is added, changed or
  // removed. Only the first child of the type is looked at.
  std::optional<std::string_view> find(OSType type) const {
    const KMAtom atom = KMFindChildByIndex_priv(container, statistic, type, 1, nullptr);
    std::int32_t size = 0;
    void* data = nullptr;
    if (!atom || KMGetAtomDataPtr_priv(container, atom, &size, &data) != noErr) return std::nullopt;
    return std::string_view(static_cast<const char*>(data), static_cast<std::size_t>(size));
  }
  // Gives 0 when the child is missing or shorter than four bytes.
  OSType code(OSType type) const { return number<OSType>(find(type).value_or("")).value_or(0); }

  // The index counts in values, not bytes: index 2 of a 16-bit type needs at least 6 bytes. The
  // value is copied out because the data need not be aligned for it.
  template <typename T>
  static std::optional<T> number(std::string_view data, std::size_t index = 0) {
    Big<T> value;
    if (data.size() < (index + 1) * sizeof value) return std::nullopt;
    std::memcpy(&value, data.data() + index * sizeof value, sizeof value);
    return value;
  }
};

std::string fourCharacters(std::string_view code) {
  std::string text(code.substr(0, 4));
  std::replace(text.begin(), text.end(), '\0', '.');
  return text;
}

// Nothing when the format is unknown or the data too short.
std::optional<std::string> valueText(OSType type, std::string_view data) {
  const auto words = [&](std::size_t count) { return data.size() >= count * sizeof(std::int16_t); };
  const auto word = [&](std::size_t index) { return int{*Contents::number<std::int16_t>(data, index)}; };
  if (type == 'strg') return std::string(data);
  // The short formats are dealt with before a 32-bit number is read below, which would turn away
  // data of two bytes.
  if (type == 'si16' && words(1)) return format("%d", word(0));
  if (type == 'ui16' && words(1)) return format("%u", unsigned{*Contents::number<std::uint16_t>(data)});
  if (type == 'pont' && words(2)) return format("%d,%d", word(0), word(1));
  // The words are printed in pairs swapped round: 10, 20, 110, 220 in the data become
  // "20,10,220,110".
  if (type == 'rect' && words(4)) return format("%d,%d,%d,%d", word(1), word(0), word(3), word(2));
  const auto number = Contents::number<std::int32_t>(data);
  if (!number) return std::nullopt;
  constexpr double one = 0x10000;
  // The same 32 bits serve signed and unsigned formats: 0xFFFF8000 is -0.50 as 'fixd' but 65535.50
  // as 'ufix', and 0x00018000 is 1.50 in both.
  const auto unsignedNumber = static_cast<std::uint32_t>(*number);
  if (type == 'si32') return format("%ld", long{*number});
  if (type == 'ui32') return format("%lu", static_cast<unsigned long>(unsignedNumber));
  if (type == 'fixd') return format("%.2f", *number / one);
  if (type == 'ufix') return format("%.2f", unsignedNumber / one);
  // Comes after the test for a number, so there are four bytes to show.
  if (type == 'ostp') return fourCharacters(data);
  return std::nullopt;
}

// Bits a second in units that suit their number.
std::string bitRate(std::uint32_t rate, UnitsText* units) {
  // Bits go up to 2047, kilobits from there to just below 1048576. So 2000 stays "2000", 56000
  // becomes "54.7" kilobits and 1572864 becomes "1.5" megabits.
  constexpr std::uint32_t kilo = 1024, mega = kilo * kilo;
  *units = rate < 2 * kilo ? bits : rate < mega ? kilobits : megabits;
  if (*units == bits) return format("%ld", static_cast<long>(rate));
  return format("%.1f", (*units == kilobits ? rate : rate / kilo) / double{kilo});
}

// A text with its length or with a closing zero, as much as there is room for.
void answer(const KMSStatRecord& record, char* buffer, std::uint32_t size, const std::string& text) {
  if (!buffer || size == 0) return;
  const bool isPString = record.flags & KMSStatRecord::hasPStrings;
  // One byte is set aside for the length in front or the zero behind. With a size of 5, "abcdef"
  // is cut to "abcd".
  std::size_t length = std::min<std::size_t>(text.size(), size - 1);
  // The length has to fit in its single byte.
  if (isPString) length = std::min<std::size_t>(length, 255);
  std::memcpy(buffer + isPString, text.data(), length);
  buffer[isPString ? 0 : length] = isPString ? static_cast<char>(length) : '\0';
}

OSErr readContents(const Contents& contents, KMSStatRecord* record) {
  KMAtomID id = 0;
  if (const OSErr error =
          KMGetAtomTypeAndID_priv(contents.container, contents.statistic, &record->type, &id)) {
    return error;
  }
  if (const auto name = contents.find('name')) {
    answer(*record, record->name, record->nameSize, std::string(*name));
  } else {
    // A statistic without a name is called by its type. The code is written in whole or not at
    // all, so a buffer of four bytes gets an empty name.
    const Big<OSType> type = record->type;
    const std::string code(reinterpret_cast<const char*>(&type), sizeof type);
    answer(*record, record->name, record->nameSize, record->nameSize > code.size() ? code : "");
  }

  const OSType type = contents.code('frmt'), units = contents.code('unit');
  const auto data = contents.find('data');
  // Missing data count as an empty value. Only data that valueText cannot read leave this without
  // one.
  std::optional<std::string> value = "";
  if (data) value = valueText(type, *data);
  std::string unitsName;
  if (const auto name = contents.find('unin')) {
    // A name for the units that comes with the statistic prevails over the code, and the value is
    // then not rescaled either.
    unitsName = *name;
  } else if (units == 'bps ') {
    UnitsText suitable = bits;
    // The value and the name of its units have to change together. Where the number is not
    // rescaled, the units remain plain bits.
    if (record->value && data && data->size() == 4 && (type == 'si32' || type == 'ui32')) {
      value = bitRate(*Contents::number<std::uint32_t>(*data), &suitable);
    }
    unitsName = unitsText(suitable);
  } else if (units == 'fps ' || units == 'pcnt') {
    unitsName = unitsText(units == 'pcnt' ? percent : framesPerSecond);
  }
  answer(*record, record->units, record->unitsSize, unitsName);
  answer(*record, record->value, record->valueSize, value.value_or(""));
  // An unreadable value is an error only for a caller who asked for the value. Name and units have
  // been filled in by then, and the value is an empty text.
  return value || !record->value ? noErr : unknownStreamData;
}

}  // namespace

struct OpaqueKMSStatHelper {
  KMSPresentation presentation;
  KMSStream stream;
  // Filled by KMSStatHelperGetStats through the request, which refers to this same container; it
  // goes with the helper.
  OwnedContainer container;
  KMSStatRequest request{};
  // Where the walk is: in the root (index 0) or in one of the streams.
  KMAtom current = 0;
  std::int16_t streamIndex = 0;
  KMAtom currentStream = 0;
  KMAtomID currentStreamID = 0;
};

// On an error the half-made helper is disposed of and *helper is null, so the caller has nothing
// to clean up.
OSErr KMSNewStatHelper(KMSPresentation presentation, KMSStream stream, std::uint32_t selector, std::uint32_t,
                       KMSStatHelper* helper) {
  if (!helper) return paramErr;
  *helper = new (std::nothrow) OpaqueKMSStatHelper{presentation, stream, {}};
  if (!*helper) return memFullErr;
  OpaqueKMSStatHelper& made = **helper;
  OSErr error = KMNewAtomContainer_priv(made.container.out());
  made.request = {selector, made.container, rootAtom, kmsStatHasName | kmsStatHasUnits};
  if (error == noErr && stream) {
    // For a single stream the statistics are to go under that stream's atom instead of the root.
    error = KMSGetOrMakeStatAtomForStream(made.container, stream, &made.request.parent);
  }
  if (error == noErr) return noErr;
  KMSDisposeStatHelper(*helper);
  *helper = nullptr;
  return error;
}
// A null helper is fine, as delete does nothing with it.
OSErr KMSDisposeStatHelper(KMSStatHelper helper) {
  delete helper;
  return noErr;
}

OSErr KMSStatHelperGetStats(KMSStatHelper helper) {
  if (!helper) return paramErr;
  const OSErr error = KMSPresGetInfo(helper->presentation, helper->stream, 'stat', &helper->request);
  // A presentation that offers no statistics is no error to the caller. The container, the place
  // of the walk and the request's flags stay as this function found them.
  if (notImplemented(error) || error == unknownStreamSelector) return noErr;
  KMSStatHelperResetIter(helper);  // the atoms may have moved
  // The first request asks for names and units; after one has succeeded, later ones use this
  // value.
  if (error == noErr) helper->request.flags = kmsStatHasAll;
  return error;
}

std::int32_t KMSStatHelperGetNumStats(KMSStatHelper helper) {
  if (!helper) return 0;
  const KMAtomContainer container = helper->container;
  const auto countIn = [&](KMAtom parent) {
    std::int32_t count = 0;
    for (KMAtomType type = 0; (type = KMGetNextChildType_priv(container, parent, type));) {
      // The streams are containers of statistics and not statistics themselves. With two in the
      // root and two streams of three each, the count is 8.
      if (type != 'strm') count += KMCountChildrenOfType_priv(container, parent, type);
    }
    return count;
  };
  std::int32_t count = countIn(rootAtom);
  for (std::int16_t i = 1;
       const KMAtom stream = KMFindChildByIndex_priv(container, rootAtom, 'strm', i, nullptr); ++i) {
    count += countIn(stream);
  }
  return count;
}

// Walks through the root first and then through the streams in order, one statistic a call. The
// place is kept in the helper, so false at the end comes again on further calls until
// KMSStatHelperResetIter.
bool KMSStatHelperNext(KMSStatHelper helper, KMSStatRecord* record) {
  return withoutExceptions([&]() -> bool {
    if (!helper || !record) return false;
    const KMAtomContainer container = helper->container;
    for (;;) {
      // The stream is looked up when its turn comes. One that cannot be found means that the walk
      // is over.
      if (helper->streamIndex > 0 && !helper->currentStream) {
        helper->currentStream = KMFindChildByIndex_priv(container, rootAtom, 'strm', helper->streamIndex,
                                                        &helper->currentStreamID);
        if (!helper->currentStream) return false;
      }
      KMAtom next = 0;
      // While the root is being walked currentStream is 0, which stands for the root as parent; a
      // current of 0 asks for the first child.
      if (KMNextChildAnyType_priv(container, helper->currentStream, helper->current, &next) != noErr)
        next = 0;
      helper->current = next;
      if (!next) {
        // Nothing more under this parent: the next turn of the loop looks for the following
        // stream, and an empty stream is passed over in the same way.
        ++helper->streamIndex;
        helper->currentStream = 0;
        helper->currentStreamID = 0;
        continue;
      }
      KMAtomType type = 0;
      KMAtomID id = 0;
      // Stream atoms in the root are skipped here, as their contents have their turn later.
      if (KMGetAtomTypeAndID_priv(container, next, &type, &id) == noErr && type == 'strm') continue;
      // current already points at this statistic, so a further call after false goes on with the
      // one behind it.
      if (readContents({container, next}, record) != noErr) return false;
      // Still 0 for a statistic from the root, which belongs to no single stream.
      record->stream = static_cast<KMSStream>(helper->currentStreamID);
      return true;
    }
  });
}

// Puts the walk before the first child of the root. Needed whenever the container has been filled
// anew, because the kept atoms may no longer be right.
OSErr KMSStatHelperResetIter(KMSStatHelper helper) {
  if (!helper) return paramErr;
  helper->current = helper->currentStream = 0;
  helper->streamIndex = 0;
  helper->currentStreamID = 0;
  return noErr;
}
