/*
 * Reads a track at whole frames of its own rate and turns them into the frames that are heard.
 * read() works out which track frames a block needs, fetch() gets them from the supplier in
 * stretches that findStretch() bounds by the part and its loop, and the interpolator fills output_
 * from input_. A reader is made for fixed rates, speed and channels, and a block may have at most
 * largestBlock frames, the size of output_.
 */
#include "track_reader.h"

#include <algorithm>
#include <cmath>
#include <new>

namespace {

constexpr std::uint32_t piece = 128;
constexpr double fastest = 32;  // beyond that nothing is heard

// Frames that lie side by side in the track, or silence behind its end, and where a movie waits for the
// beginning of the part.
struct Stretch {
  std::int64_t first;
  std::uint32_t count;
  bool isSilent;
};

// For a count above zero the answer has at least one frame, so the loop in fetch() gets on. A
// looped part from 1 to 3 seconds at 100 frames a second covers 100 to 300: frame 650 is 350
// behind the end, 350 % 200 is 150, so it becomes 250, and at most 50 frames follow before the
// next round.
Stretch findStretch(const AudioPlayedPart& part, double rate, std::int64_t first, std::uint32_t count) {
  constexpr double farthest = 1e15;
  // The bound keeps the infinite end of wholeMovie within what llround() can give.
  const std::int64_t end = std::llround(std::min(part.end * rate, farthest));
  const std::int64_t start = std::llround(std::max(part.start * rate, -farthest)), length = end - start;
  if (first < start && !part.loops)
    return {first, static_cast<std::uint32_t>(std::min<std::int64_t>(count, start - first)), true};
  // A loop without length is silent here, before the remainder below would divide by zero.
  if (first >= end && !(part.loops && length > 0)) return {first, count, true};
  if (first >= end) first = end - length + (first - end) % length;
  return {first, static_cast<std::uint32_t>(std::min<std::int64_t>(count, end - first)), false};
}

// Of two stretches.
std::uint32_t joinFlags(std::uint32_t a, std::uint32_t b) {
  // Silent only when both are, late as soon as one is.
  return (a & b & audioIsSilent) | ((a | b) & audioIsLate);
}

}  // namespace

ChannelBuffers::ChannelBuffers(std::uint32_t channels, std::uint32_t frames)
    : memory_(std::size_t{channels} * frames),
      list_(sizeof(AudioBufferList) + std::max(channels, 1u) * sizeof(AudioBuffer)) {
  for (std::uint32_t i = 0; i < channels; ++i) addresses_.push_back(memory_.data() + std::size_t{i} * frames);
}

AudioBufferList* ChannelBuffers::list(std::uint32_t frames, std::uint32_t offset) {
  // The same memory serves each call, so a list holds only until the next one is asked for.
  auto* const list = new (list_.data()) AudioBufferList;
  list->count = channels();
  for (std::uint32_t i = 0; i < list->count; ++i) list->buffers[i] = {1, 4 * frames, addresses_[i] + offset};
  return list;
}

void ChannelBuffers::clear(std::uint32_t frames, std::uint32_t offset) {
  for (float* each : addresses_) std::fill_n(each + offset, frames, 0.0f);
}

TrackReader::TrackReader(double trackRate, double rate, double speed, std::uint32_t channels)
    : trackRate_(trackRate),
      rate_(rate),
      speed_(speed),
      ratio_(trackRate, rate),
      output_(channels, largestBlock),
      one_(channels) {
  const double value = ratio_.value() * speed;
  if ((speed == 1 && ratio_.isOne()) || !(value <= fastest)) return;
  interpolator_.emplace(value);
  // At a value of 2 the places of a piece lie at most 255 track frames apart, and with the reach
  // on both sides 255 + 2 * reach are fetched; there is room for 260 + 2 * reach.
  input_.emplace(channels, static_cast<std::uint32_t>(piece * value) + 2 * interpolator_->reach() + 4);
}

bool TrackReader::isFor(double trackRate, double rate, double speed, std::uint32_t channels) const {
  return trackRate == trackRate_ && rate == rate_ && speed == speed_ && channels == output_.channels();
}

std::uint32_t TrackReader::fetch(const AudioSupplier& supplier, const AudioPlayedPart& part,
                                 std::int64_t first, std::uint32_t count, ChannelBuffers& buffers) const {
  std::uint32_t all = audioIsSilent;
  for (std::uint32_t done = 0; done < count;) {
    const Stretch stretch = findStretch(part, trackRate_, first + done, count - done);
    AudioTimeStamp time{};
    time.sampleTime = static_cast<double>(stretch.first);
    time.flags = sampleTimeIsValid;
    std::uint32_t flags = stretch.isSilent ? std::uint32_t{audioIsSilent} : 0;
    AudioBufferList* const list = buffers.list(stretch.count, done);
    if (!stretch.isSilent && supplier.procedure(supplier.refCon, &flags, &time, 0, stretch.count, list) != 0)
      flags |= audioIsSilent;
    // Any flag empties the whole stretch, so nothing half filled is heard after an error or when
    // sound is late.
    if (flags != 0) buffers.clear(stretch.count, done);
    all = joinFlags(all, flags);
    done += stretch.count;
  }
  return all;
}

// At the usual speed positions are whole, and their places exact however far they are.
AudioRateRatio::Place TrackReader::place(double position) const {
  if (speed_ == 1) return ratio_.place(static_cast<std::int64_t>(position));
  // Rounding down keeps the fraction from 0 up to 1 before the beginning too: -0.25 becomes frame
  // -1 and 0.75.
  const double exact = position * trackRate_ / rate_, whole = std::floor(exact);
  return {static_cast<std::int64_t>(whole), exact - whole};
}

std::uint32_t TrackReader::read(const AudioSupplier& supplier, const AudioPlayedPart& part, double position,
                                std::uint32_t frames) {
  if (!interpolator_) {
    if (speed_ == 1) return fetch(supplier, part, static_cast<std::int64_t>(position), frames, output_);
    output_.clear(frames);
    return audioIsSilent;
  }
  std::uint32_t all = audioIsSilent;
  const std::uint32_t reach = interpolator_->reach();
  for (std::uint32_t done = 0; done < frames; done += piece) {
    const std::uint32_t count = std::min(frames - done, piece);
    // Places are reckoned from the block's position, not from the last frame, so rounding does not
    // add up. Frames at the edge of two pieces are fetched for both.
    const std::int64_t first = place(position + done * speed_).sample - (reach - 1);
    const std::int64_t last = place(position + (done + count - 1) * speed_).sample + reach;
    const std::uint32_t flags =
        fetch(supplier, part, first, static_cast<std::uint32_t>(last - first + 1), *input_);
    all = joinFlags(all, flags);
    for (std::uint32_t i = 0; i < count; ++i) {
      const AudioRateRatio::Place at = place(position + (done + i) * speed_);
      for (std::uint32_t channel = 0; channel < output_.channels(); ++channel) {
        output_.samples()[channel][done + i] =
            !(flags & audioIsSilent)
                ? interpolator_->at(input_->samples()[channel] + (at.sample - first), at.fraction)
                : 0;
      }
    }
  }
  return all;
}

bool TrackReader::readOne(const AudioSupplier& supplier, const AudioPlayedPart& part, double position) {
  // This overwrites the first frame of output_, so a block that was read before must be used up
  // first.
  const std::uint32_t flags = read(supplier, part, position, 1);
  for (std::size_t i = 0; i < one_.size(); ++i) one_[i] = output_.samples()[i][0];
  return !(flags & audioIsLate);
}
