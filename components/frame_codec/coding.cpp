/*
 * Codes pictures as differences from a prediction and makes them again from those. Kind 'I'
 * predicts from the pixel to the left, or above for the first of a row, 'P' from the newer
 * reference and 'B' from the mean of both. The encoder also builds the picture that the decoder
 * will get, so that both predict from the same bytes. Decoding chooses a reader by version, and
 * decodeRows turns its differences into pixels. Nothing here checks the references before they are
 * read, so References::serve has to be asked first.
 */
#include "coding.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "bits.h"
#include "host/fast_loop.h"
#include "packing.h"
#include "side_by_side.h"

namespace {

// With shift 0 the sum wraps around and loses nothing: for value 250 and prediction 5 the
// difference 245 is kept as -11, and 5 - 11 = -6 becomes 250 again. With a larger shift rounding
// may lead out of the range, so it is clamped: 250 + 3 * 4 = 262 gives 255.
std::uint8_t apply(int prediction, int difference, int shift) {
  const int value = prediction + difference * (1 << shift);
  return static_cast<std::uint8_t>(shift == 0 ? value : std::clamp(value, 0, 255));
}

FAST_LOOP void applyAll(const std::uint8_t* __restrict predictions, const Difference* __restrict differences,
                        int shift, std::size_t count, std::uint8_t* __restrict to) {
  if (shift == 0) {
    for (std::size_t i = 0; i < count; ++i)
      to[i] = static_cast<std::uint8_t>(predictions[i] + differences[i]);
    return;
  }
  // Numbers of 16 bits are enough, and twice as many of them are computed at once.
  const auto factor = static_cast<std::int16_t>(1 << shift);
  for (std::size_t i = 0; i < count; ++i) {
    // Has to give the same as apply. This fits for shifts up to 8: at most 255 + 127 * 256 =
    // 32767, at least 0 - 128 * 256 = -32768.
    const auto value = static_cast<std::int16_t>(predictions[i] + differences[i] * factor);
    to[i] = static_cast<std::uint8_t>(std::clamp<std::int16_t>(value, 0, 255));
  }
}

FAST_LOOP void mix(const std::uint8_t* __restrict one, const std::uint8_t* __restrict other,
                   std::size_t count, std::uint8_t* __restrict to) {
  // The mean is rounded up, so 10 and 13 give 12. Encoder and decoder both depend on this very
  // rounding.
  for (std::size_t i = 0; i < count; ++i) to[i] = static_cast<std::uint8_t>((one[i] + other[i] + 1) / 2);
}

Difference differenceOf(int value, int prediction, int shift) {
  const int difference = value - prediction;
  if (shift == 0) return static_cast<std::int8_t>(difference);
  // Just half is none: else what stands still would change to and fro by it with each frame.
  const int most = (1 << (shift - 1)) - 1;
  // Rounds the magnitude and puts the sign back, because >> on a negative number would round away
  // from zero. With shift 2, `most` is 1: a difference of 2 gives 3 >> 2 = 0, one of 3 gives 4 >>
  // 2 = 1, and -2 and -3 give 0 and -1.
  const int rounded = difference >= 0 ? (difference + most) >> shift : -((-difference + most) >> shift);
  return static_cast<Difference>(std::clamp(rounded, -128, 127));
}

// What the bytes of a row are expected to be, where that does not depend on the row itself.
const std::uint8_t* predictionsOf(std::uint16_t kind, const References& references, std::size_t at,
                                  std::vector<std::uint8_t>* mixed) {
  const std::uint8_t* const newer = references.newer.bytes.data() + at;
  if (kind == 'P') return newer;
  // Any kind but 'P' ends up here, so 'I' must not be passed. The result lies in `mixed` and lasts
  // until the next call with it.
  mix(references.older.bytes.data() + at, newer, mixed->size(), mixed->data());
  return mixed->data();
}

// Fills a row of a key frame, which begins at `at`, with what `value` answers for the number and the prediction
// of each byte. Above the first row of a strip there is none.
template <typename Value>
void fillFromNeighbors(std::size_t at, bool isFirst, Picture* picture, Value value) {
  const std::size_t size = picture->rowBytes();
  std::uint8_t* const row = picture->bytes.data() + at;
  std::array<std::uint8_t, 4> left{};
  // The first pixel is predicted from the one above. In the first row of a strip it is predicted
  // from zeroes instead, so no strip needs another's pixels and they can be decoded at the same
  // time.
  if (!isFirst) std::copy_n(row - size, 4, left.begin());
  for (std::size_t i = 0; i < size; i += 4) {
#pragma GCC unroll 4
    // The answer becomes the prediction for the next pixel, so `value` must return the finished
    // byte and not the one wanted.
    for (std::size_t part = 0; part < 4; ++part) row[i + part] = left[part] = value(i + part, left[part]);
  }
}

// The differences of version 2.
class BitRows {
 public:
  // One entry more on either side, which stays 0, lets the first and last pixels look at neighbors
  // without a special case.
  BitRows(std::string_view code, int width) : reader_(code), changes_(static_cast<std::size_t>(width) + 2) {
    isOther_.fill(evenChance);
    for (auto& tree : trees_) tree.fill(evenChance);
  }

  void read(Difference* differences) {
    BitReader reader = reader_;  // one whose address nobody has stays in registers
    for (std::size_t column = 0; column < changes_.size() - 2; ++column, differences += 4) {
      // Entry column + 1 belongs to this pixel. The one before it was already overwritten in this
      // row, so the three bits are left, above, and above to the right: if only the first and last
      // of them changed, the index is 1 | 4 = 5.
      const std::size_t around = changes_[column] | changes_[column + 1] << 1 | changes_[column + 2] << 2;
      const bool isOther = reader.read(&isOther_[around]);
      changes_[column + 1] = isOther;
      for (std::size_t part = 0; part < 4; ++part) {
        // The leading 1 marks how many bits have come: after eight of them node is 0x100 or more,
        // and its low byte is the difference, so 00000011 ends as 0x103, which is 3. An unchanged
        // pixel starts at 0x100, reads nothing and gets 0.
        std::size_t node = isOther ? 1 : 0x100;
        while (node < 0x100) node = node << 1 | reader.read(&trees_[part][node]);
        differences[part] = static_cast<Difference>(node);
      }
    }
    // Without this the next row would begin at the same bits again.
    reader_ = reader;
  }
  bool isAtEnd() const { return reader_.isAtEnd(); }

 private:
  BitReader reader_;
  std::vector<std::uint8_t> changes_;  // of the row above, and of this one as far as it has come
  std::array<Likelihood, 8> isOther_;
  std::array<std::array<Likelihood, 256>, 4> trees_;
};

// The differences of version 1: bytes, with a count behind each 0.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : bytes_(bytes) {}

  // The count behind a 0 tells how many more follow it: the bytes 5, 0, 3, 7 give 5, then four
  // zeroes, then 7. When the bytes are used up, 0 is the answer. A 0 whose count is missing is
  // noted, so that isAtEnd denies it.
  std::int8_t next() {
    if (zeroes_ > 0) {
      --zeroes_;
      return 0;
    }
    if (next_ == bytes_.size()) return 0;
    const auto difference = static_cast<std::int8_t>(bytes_[next_++]);
    if (difference != 0) return difference;
    isCutOff_ = next_ == bytes_.size();
    if (!isCutOff_) zeroes_ = static_cast<std::uint8_t>(bytes_[next_++]);
    return 0;
  }
  // Whether the bytes were those of just this picture.
  bool isAtEnd() const { return next_ == bytes_.size() && zeroes_ == 0 && !isCutOff_; }

 private:
  std::string_view bytes_;
  std::size_t next_ = 0;
  std::uint8_t zeroes_ = 0;
  bool isCutOff_ = false;
};

// Makes rows of the picture out of the differences that `readRow` leaves in `row`. That answers whether there are
// any.
template <typename ReadRow>
bool decodeRows(int first, int end, std::uint16_t kind, const References& references, int shift,
                const DifferenceRow& row, Picture* picture, const ReadRow& readRow) {
  std::vector<std::uint8_t> mixed(picture->rowBytes());
  for (int y = first; y < end; ++y) {
    if (!readRow()) return false;
    const std::size_t at = static_cast<std::size_t>(y) * picture->rowBytes();
    // Asked for anew with each row, since readRow may swap the buffer of `row` for another. The
    // first four entries are a margin before the first pixel.
    const Difference* const differences = row.data() + 4;
    if (kind == 'I') {
      fillFromNeighbors(at, y == first, picture, [&](std::size_t i, int prediction) {
        return apply(prediction, differences[i], shift);
      });
    } else {
      applyAll(predictionsOf(kind, references, at, &mixed), differences, shift, mixed.size(),
               picture->bytes.data() + at);
    }
  }
  return true;
}

bool decodeStrips(std::string_view code, int stripRows, std::uint16_t kind, const References& references,
                  int shift, Picture* picture) {
  Tables tables;
  if (!tables.take(&code)) return false;
  // Rounded up: 100 rows in strips of 32 make (100 + 31) / 32 = 4, the last with 4 rows. Each
  // begins as all that is left behind the tables, which is right for a single strip; several are
  // cut off one by one, and nothing may remain.
  std::vector<std::string_view> strips(
      static_cast<std::size_t>((picture->height + stripRows - 1) / stripRows), code);
  if (strips.size() > 1) {
    for (std::string_view& strip : strips) {
      if (!takeStrip(&code, &strip)) return false;
    }
    if (!code.empty()) return false;
  }
  // Strips write to separate rows, so this is all they share. It only ever turns false, and one
  // bad strip does not stop the others.
  std::atomic<bool> isWhole = true;
  sideBySide(strips.size(), [&](std::size_t i) {
    const int first = static_cast<int>(i) * stripRows;
    DifferenceRow row = rowWithoutDifferences(picture->width), above = row;
    Unpacker unpacker(tables, strips[i], picture->width);
    const auto readRow = [&] {
      // The row just decoded becomes the one above, and the older buffer is filled next. Both are
      // without differences at first, so a strip starts with an empty row above it.
      row.swap(above);
      return unpacker.unpack(above, &row);
    };
    if (!decodeRows(first, std::min(first + stripRows, picture->height), kind, references, shift, row,
                    picture, readRow) ||
        !unpacker.isAtEnd()) {
      isWhole = false;
    }
  });
  return isWhole;
}

}  // namespace

// A 'B' picture is no reference and comes straight back. Another becomes the newer, the newer
// becomes the older, and the former older one is returned. So pictures have to be passed in the
// order in which they are coded.
Picture References::take(Picture picture, std::uint16_t kind) {
  if (kind == 'B') return picture;
  return std::exchange(older, std::exchange(newer, std::move(picture)));
}

bool References::serve(std::uint16_t kind, int width, int height) const {
  const auto has = [&](const Picture& one) {
    return !one.bytes.empty() && one.width == width && one.height == height;
  };
  return kind == 'I' || (kind == 'P' && has(newer)) || (kind == 'B' && has(newer) && has(older));
}

Picture encodePicture(const Picture& source, std::uint16_t kind, const References& references, int shift,
                      std::string* code) {
  Picture result{source.width, source.height, std::vector<std::uint8_t>(source.bytes.size())};
  std::vector<DifferenceRow> rows(1, rowWithoutDifferences(source.width));
  rows.reserve(static_cast<std::size_t>(source.height) + 1);
  std::vector<std::uint8_t> mixed(source.rowBytes());
  const auto stripRows = static_cast<std::size_t>(rowsOfStrip(source.width));
  for (std::size_t at = 0; at < source.bytes.size(); at += source.rowBytes()) {
    // `rows` begins with an empty row, so size() - 1 is the number of this one. With strips of 32
    // rows, row 32 finds 33 entries, and 32 % 32 = 0 begins a strip.
    const bool isFirst = (rows.size() - 1) % stripRows == 0;
    Difference* const row = rows.emplace_back(rows.front()).data() + 4;
    const std::uint8_t* const wanted = source.bytes.data() + at;
    if (kind == 'I') {
      fillFromNeighbors(at, isFirst, &result, [&](std::size_t i, int prediction) {
        row[i] = differenceOf(wanted[i], prediction, shift);
        // Gives back what the decoder will have and not the wanted byte, so rounding errors do not
        // add up along the row.
        return apply(prediction, row[i], shift);
      });
      continue;
    }
    const std::uint8_t* const predictions = predictionsOf(kind, references, at, &mixed);
    for (std::size_t i = 0; i < mixed.size(); ++i) row[i] = differenceOf(wanted[i], predictions[i], shift);
    applyAll(predictions, row, shift, mixed.size(), result.bytes.data() + at);
  }
  *code = pack(rows, stripRows);
  return result;
}

bool decodePicture(std::string_view code, std::uint16_t version, std::uint16_t kind,
                   const References& references, int shift, Picture* picture) {
  const int stripRows = version == formatVersion ? rowsOfStrip(picture->width) : picture->height;
  // Empty code goes on to the lines below, where it means a picture without differences.
  if (version >= versionOfOneStrip && !code.empty())
    return decodeStrips(code, stripRows, kind, references, shift, picture);

  DifferenceRow row = rowWithoutDifferences(picture->width);
  const auto decode = [&](const auto& readRow) {
    return decodeRows(0, picture->height, kind, references, shift, row, picture, readRow);
  };
  if (version == 1) {
    ByteReader reader(code);
    // The reader here always answers true, so the result of `decode` says nothing; whether the
    // bytes fit the picture shows only at their end.
    decode([&] {
      std::generate(row.begin() + 4, row.end() - 4, [&] { return reader.next(); });
      return true;
    });
    return reader.isAtEnd();
  }
  // All differences stay 0, so a 'P' picture repeats the newer reference.
  if (code.empty()) return decode([] { return true; });
  BitRows rows(code, picture->width);
  decode([&] {
    rows.read(row.data() + 4);
    return true;
  });
  return rows.isAtEnd();
}
