/*
 * Turns the setup data in an image description's extensions into length-prefixed units as frames
 * carry them, compares descriptions by it, and edits the few bits that matter where clips meet.
 * EncoderSettings parses 'avcC' and 'hvcC'; settingsOf falls back on the 'esds' of MPEG-4 when
 * there are none. The questions about a whole media run through areAlike, which puts one question
 * to each description. Nothing is kept between calls: each reads the extension again. The mark
 * that frames have their own sets lies in the description's vendor field.
 */
#include "editing/parameter_sets.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "editing/coded_bits.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/stream_descriptors.h"
#include "movie/media_samples.h"
#include "movie/records.h"

namespace {

// Offset of the byte whose low two bits tell how long the length before each unit is. What lists
// the sets begins right behind it.
constexpr std::size_t lengthPlaceOfH264 = 4, lengthPlaceOfH265 = 21;
// Kinds of units in H.265.
constexpr std::size_t firstSet = 32, lastSet = 34;

// The settings of an encoder, read from the beginning.
class EncoderSettings {
 public:
  // For another codec, or when the extension is missing, place_ stays 0 and areThere() says no.
  // Ask that before lengthSize() or sets(), which index bytes_ by place_.
  explicit EncoderSettings(ImageDescriptionHandle description) {
    const OSType codec = (*description)->codec;
    isH264_ = codec == 'avc1' || codec == 'avc3';
    const bool isH265 = codec == 'hvc1' || codec == 'hev1';
    if (!isH264_ && !isH265) return;
    OwnedHandle found;
    if (GetImageDescriptionExtension(description, found.out(), isH264_ ? 'avcC' : 'hvcC', 1) != noErr) return;
    bytes_ = bytesIn(found);
    place_ = (isH264_ ? lengthPlaceOfH264 : lengthPlaceOfH265) + 1;
  }

  bool areThere() const { return place_ > 0 && place_ <= bytes_.size(); }
  bool areOfH264() const { return isH264_; }
  // The field holds the length less one: a byte of 0xFF gives 3 + 1 = 4.
  std::size_t lengthSize() const { return (bytes_[place_ - 1] & 3) + 1U; }

  // H.265 has the encoder's notes there too, which are longer than most frames of a film that stands still.
  std::string sets(bool withNotes) const {
    std::string all;
    std::size_t place = place_;
    // Big-endian. Behind the end it yields zeros but still moves `place` on, so that the last
    // check in sets() notices data that is cut short.
    const auto number = [&](int size) {
      std::size_t value = 0;
      for (; size > 0; --size, ++place)
        value = value << 8 | (place < bytes_.size() ? static_cast<std::uint8_t>(bytes_[place]) : 0U);
      return value;
    };
    // Each set is stored behind a size of two bytes and written out behind one of lengthSize()
    // bytes: with 4, a size of 0x0019 becomes 00 00 00 19.
    const auto add = [&](std::size_t count, bool isWanted) {
      for (; count > 0 && place < bytes_.size(); --count) {
        const std::size_t size = number(2);
        if (isWanted) {
          for (std::size_t i = lengthSize(); i-- > 0;) all += static_cast<char>(size >> 8 * i);
          // substr throws when it begins behind the end, which `place` can be after a size that
          // was cut off.
          all += bytes_.substr(std::min(place, bytes_.size()), size);
        }
        place += size;
      }
    };
    if (isH264_) {
      // The upper three bits of this first count are not part of it: 0xE1 means one set. The
      // second count uses its whole byte.
      add(number(1) & 0x1F, true);
      add(number(1), true);
    } else {
      // A list for each kind of unit: a byte with the kind in its low six bits, a count of two
      // bytes, then the units.
      for (std::size_t kinds = number(1); kinds > 0 && place < bytes_.size(); --kinds) {
        const std::size_t kind = number(1) & 0x3F;
        // Kinds that are not wanted go through add() as well, since the next list is found only by
        // stepping over them.
        add(number(2), withNotes || (kind >= firstSet && kind <= lastSet));
      }
    }
    return place <= bytes_.size() ? all : "";  // else they are damaged
  }

 private:
  std::string bytes_;
  std::size_t place_ = 0;
  bool isH264_ = false;
};

// MPEG-4's own pictures have theirs where its sound has them.
std::string settingsOfMPEG4(ImageDescriptionHandle description) {
  // Size of what precedes the descriptors in 'esds'. The check of the handle's size below keeps
  // substr from throwing.
  constexpr std::size_t version = 4;
  OwnedHandle found;
  if ((*description)->codec != 'mp4v' ||
      GetImageDescriptionExtension(description, found.out(), 'esds', 1) != noErr ||
      QRMemGetHandleSize(found) < Size{version})
    return "";
  const std::string_view bytes = bytesIn(found).substr(version);
  const auto settings =
      findDecoderSettings({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
  return settings ? std::string(settings->begin(), settings->end()) : "";
}

// Empty for codecs that neither branch knows, so that such descriptions compare as equal.
// `withNotes` makes a difference for H.265 only.
std::string settingsOf(ImageDescriptionHandle description, bool withNotes) {
  const EncoderSettings settings(description);
  return settings.areThere() ? settings.sets(withNotes) : settingsOfMPEG4(description);
}

}  // namespace

std::string parameterSetsOf(ImageDescriptionHandle description) { return settingsOf(description, false); }

namespace {

// What is known of the pictures beside their encoder: their depth, and all extensions that are not its own.
std::string picturesOf(ImageDescriptionHandle description) {
  const ImageDescription& head = **description;
  std::string all;
  // The plus signs make all three an int, as a braced list needs one type. The space keeps 1, 23
  // apart from 12, 3.
  for (const std::int32_t number : {+head.dataRefIndex, +head.depth, +head.colorTableID})
    all += std::to_string(number) + ' ';
  for (OSType type = 0; GetNextImageDescriptionExtensionType(description, &type) == noErr && type != 0;) {
    OwnedHandle data;
    // 'esds' is not left out: for MPEG-4's own pictures, other settings count as a real
    // difference.
    if (type == 'avcC' || type == 'hvcC' || type == 'btrt' ||
        GetImageDescriptionExtension(description, data.out(), type, 1) != noErr)
      continue;
    all += std::to_string(type) + ' ';
    all += bytesIn(data);
  }
  return all;
}

}  // namespace

bool differInEncoderOnly(ImageDescriptionHandle one, ImageDescriptionHandle other) {
  const EncoderSettings first(one), second(other);
  if (first.areThere() != second.areThere()) return false;
  // Sets in the frames cannot make up for another length size, because a decoder needs it to find
  // the units at all. Names such as avc1 and avc3 may differ; without settings the codecs must be
  // the same.
  const bool areOfOneKind =
      first.areThere() ? first.areOfH264() == second.areOfH264() && first.lengthSize() == second.lengthSize()
                       : (*one)->codec == (*other)->codec;
  return areOfOneKind && picturesOf(one) == picturesOf(other);
}

// In place of the codec's maker, whom nobody asks for.
constexpr OSType inEachFrame = 'sets';

// The vendor is overwritten, as framesHaveSets looks for the mark there. The extensions stay as
// they are.
void sayThatFramesHaveSets(ImageDescriptionHandle description) {
  (*description)->vendor = inEachFrame;
  (*description)->codec = usualNameOf((*description)->codec);
}
bool framesHaveSets(ImageDescriptionHandle description) { return (*description)->vendor == inEachFrame; }

namespace {

// Whether what is asked of a description is the same for all of a media.
template <typename Asked>
bool areAlike(Media media, Asked asked) {
  std::optional<decltype(asked(nullptr))> first;
  // Media that are not video get a count of 0 and so are alike.
  const std::int32_t count = (*media)->mediaType == 'vide' ? GetMediaSampleDescriptionCount_priv(media) : 0;
  for (std::int32_t index = 1; index <= count; ++index) {
    const OwnedHandle owned(QRMemNewHandle(0));
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
    // A description that cannot be read, or is too short for the fields that are asked for, has no
    // say in the answer.
    if (!owned || GetMediaSampleDescription_priv(media, index, description) != noErr ||
        QRMemGetHandleSize(owned) < Size{sizeof(ImageDescription)})
      continue;
    const auto answer = asked(reinterpret_cast<ImageDescriptionHandle>(Handle{owned}));
    if (first && answer != *first) return false;
    first = answer;
  }
  return true;
}

}  // namespace

bool hasOneEncoder(Media media) {
  // With the notes, so that encoders that differ in nothing else are still told apart.
  return areAlike(media, [](ImageDescriptionHandle image) {
    return std::pair(settingsOf(image, true), framesHaveSets(image));
  });
}

bool hasOneOrder(Media media) {
  return areAlike(media, [](ImageDescriptionHandle image) {
    // The answer is whether there is nothing to take away. All may say it or none, but not some.
    // Other codecs give an empty string, which counts as not saying it.
    const std::string settings = settingsOfMPEG4(image);
    return withoutOrder(settings) == settings;
  });
}

std::string withoutOrder(std::string settings) {
  // The length is given because the text begins with zeros, where it would otherwise end.
  constexpr std::string_view mark("\0\0\1", 3);
  std::size_t place = settings.find(mark);  // of what is said of the pictures
  while (place != settings.npos && (settings[place + mark.size()] & 0xF0) != 0x20)
    place = settings.find(mark, place + 1);
  if (place == settings.npos) return settings;
  place += mark.size() + 1;
  BitReader bits(std::string_view(settings).substr(place));
  constexpr std::uint32_t ownShape = 15;
  // From here on the fields before the wanted bit are stepped over, and two of them have a length
  // that depends on what was read.
  bits.skip(1 + 8);
  if (bits.flag()) bits.skip(4 + 3);
  if (bits.read(4) == ownShape) bits.skip(8 + 8);
  const bool saysOrder = bits.flag();
  bits.skip(2);
  // Without the optional fields 1 + 8 + 1 + 4 + 1 + 2 = 17 bits lie before it: two bytes further,
  // and the mask is 0x80 >> 1 = 0x40.
  place += bits.place() / 8;
  if (saysOrder && place < settings.size())
    settings[place] = static_cast<char>(settings[place] & ~(0x80 >> bits.place() % 8));
  return settings;
}

std::string asFirstBehindCut(std::string frame, ImageDescriptionHandle description) {
  const EncoderSettings settings(description);
  if (!settings.areThere() || settings.areOfH264()) return "";
  // The two differ in nothing but their names.
  constexpr int goesOn = 21, isCutOff = 16;
  bool isChanged = false;
  const std::size_t lengthSize = settings.lengthSize();
  // At least one byte must follow the length, as the unit's head is read. `place` is kept within
  // the frame below, so the subtraction cannot wrap.
  for (std::size_t place = 0; frame.size() - place > lengthSize;) {
    std::size_t size = 0;
    for (std::size_t i = 0; i < lengthSize; ++i) size = size << 8 | static_cast<std::uint8_t>(frame[place++]);
    const int head = static_cast<std::uint8_t>(frame[place]);
    if ((head >> 1 & 0x3F) == goesOn) {
      // The kind is the six bits in the middle; the highest and the lowest bit belong to other
      // fields and stay. 0x2A becomes 0x20.
      frame[place] = static_cast<char>((head & 0x81) | isCutOff << 1);
      isChanged = true;
    }
    place += std::min(size, frame.size() - place);
  }
  return isChanged ? frame : "";
}

std::uint32_t placeForParameterSets(std::string_view frameHead, ImageDescriptionHandle description) {
  const EncoderSettings settings(description);
  if (!settings.areThere() || frameHead.size() <= settings.lengthSize()) return 0;
  std::uint32_t size = 0;
  for (std::size_t i = 0; i < settings.lengthSize(); ++i)
    size = size << 8 | static_cast<std::uint8_t>(frameHead[i]);
  const int head = static_cast<std::uint8_t>(frameHead[settings.lengthSize()]);
  // These are the kinds of the mark that opens a frame, 9 in H.264 and 35 in H.265.
  const bool isMark = settings.areOfH264() ? (head & 0x1F) == 9 : (head >> 1 & 0x3F) == 35;
  constexpr std::uint32_t largestMark = 16;
  // With lengths of four bytes, 00 00 00 02 09 gives 4 + 2 = 6. A frame that begins with anything
  // else gets its sets at 0.
  return isMark && size <= largestMark ? static_cast<std::uint32_t>(settings.lengthSize()) + size : 0;
}
