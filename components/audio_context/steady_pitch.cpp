/*
 * Changes the speed of sound but not its pitch. The output is made of pieces of 40 ms, copied
 * frame by frame, while the place where the next one is read moves on by the speed. Where two
 * meet, the unplayed rest of the old piece is blended into the new one, which is shifted to where
 * both are most alike. A piece may last over several blocks, so a jump needs begin() first.
 */
#include "steady_pitch.h"

#include <algorithm>
#include <cmath>

#include "mix.h"

namespace {

// At least 1, since a step of 0 would keep the search loops from ending.
std::uint32_t framesIn(double seconds, double rate) {
  return static_cast<std::uint32_t>(std::max(std::lround(seconds * rate), 1L));
}

void copyFrames(const ChannelBuffers& from, std::uint32_t first, std::uint32_t count,
                const ChannelBuffers& to, std::uint32_t place) {
  for (std::uint32_t i = 0; i < to.channels(); ++i)
    std::copy_n(from.samples()[i] + first, count, to.samples()[i] + place);
}

}  // namespace

// A piece is moved by one wave of a deep voice at most.
SteadyPitch::SteadyPitch(double rate, std::uint32_t channels)
    : rate_(rate),
      length_(framesIn(0.04, rate)),
      joint_(framesIn(0.012, rate)),
      farthest_(framesIn(0.015, rate)),
      step_(framesIn(1.0 / 12000, rate)),
      output_(channels, largestBlock),
      piece_(channels, farthest_ + length_ + joint_),
      tail_(channels, joint_),
      last_(channels),
      before_(channels) {}

void SteadyPitch::begin(const AudioPlayedPart& part, double position) {
  constexpr double small = 0.1;  // seconds
  left_ = 0;
  std::ranges::copy(last_, before_.begin());
  // After a small slip the old tail still fits and is blended in; after a longer jump the next
  // piece starts without it.
  hasTail_ &= std::abs(distance(part, rate_, end_, position)) < small * rate_;
}

std::uint32_t SteadyPitch::read(TrackReader& reader, const AudioSupplier& supplier,
                                const AudioPlayedPart& part, double position, double speed,
                                std::uint32_t frames, MovieJoint* movie) {
  std::uint32_t all = audioIsSilent;
  for (std::uint32_t done = 0; done < frames;) {
    if (left_ == 0) {
      // At speed 1.5 and 48000 Hz, 1920 frames are played before the next piece is read 2880
      // frames further on.
      const double place = position + done * speed;
      const bool wasSilent = !hasTail_ || isSilent_;
      // Has to come before readPiece, which overwrites these frames.
      if (hasTail_) copyFrames(piece_, next_, joint_, tail_, 0);
      const std::uint32_t flags = readPiece(reader, supplier, part, place);
      if (flags & audioIsLate) {  // the next block tries again
        hasTail_ = false;
        output_.clear(frames - done, done);
        return flags;
      }
      isSilent_ = flags & audioIsSilent;
      next_ = 0;
      if (!wasSilent && !isSilent_) {
        // The first track to get here searches, and the others at the same place take its shift,
        // so they stay together.
        if (movie->position != place) *movie = {place, findJoint()};
        next_ = movie->shift;
      }
      if (!wasSilent) join();
      // A silent piece that a tail fades into can still be heard, so it counts as sound.
      isSilent_ &= wasSilent;
      hasTail_ = true;
      left_ = length_;
    }
    const std::uint32_t count = std::min(frames - done, left_);
    copyFrames(piece_, next_, count, output_, done);
    if (!isSilent_) all = 0;
    next_ += count;
    left_ -= count;
    done += count;
  }
  for (std::size_t i = 0; i < last_.size(); ++i) last_[i] = output_.samples()[i][frames - 1];
  end_ = position + frames * speed;
  return all;
}

std::uint32_t SteadyPitch::readPiece(TrackReader& reader, const AudioSupplier& supplier,
                                     const AudioPlayedPart& part, double position) {
  const std::uint32_t size = farthest_ + length_ + joint_;
  std::uint32_t all = audioIsSilent;
  for (std::uint32_t done = 0; done < size; done += largestBlock) {
    const std::uint32_t count = std::min(size - done, largestBlock);
    const std::uint32_t flags = reader.read(supplier, part, std::floor(position) + done, count);
    if (flags & audioIsLate) return flags;
    // Silent only if every block of the piece is.
    all &= flags;
    copyFrames(reader.output(), 0, count, piece_, done);
  }
  return all;
}

// First roughly, then exactly around the best place.
std::uint32_t SteadyPitch::findJoint() const {
  std::uint32_t best = 0;
  float most = likeness(0);
  const auto look = [&](std::uint32_t first, std::uint32_t end, std::uint32_t step) {
    for (std::uint32_t shift = first; shift < end; shift += step) {
      const float found = likeness(shift);
      if (found > most) {
        most = found;
        best = shift;
      }
    }
  };
  look(step_, farthest_, step_);
  // At 48000 Hz the first look tries every 4th shift, this one those from 4 below the best to 3
  // above. The inner min keeps the unsigned start from wrapping below 0.
  look(best - std::min(best, step_), std::min(best + step_, farthest_), 1);
  return best;
}

// How much the piece sounds like the tail from there on, however loud it is.
float SteadyPitch::likeness(std::uint32_t shift) const {
  // The small start avoids dividing by 0 in silence. The tail's own loudness is the same for each
  // shift, so it can be left out.
  float both = 0, own = 1e-9f;
  for (std::uint32_t i = 0; i < piece_.channels(); ++i) {
    const float *const piece = piece_.samples()[i] + shift, *const tail = tail_.samples()[i];
    for (std::uint32_t frame = 0; frame < joint_; frame += step_) {
      both += piece[frame] * tail[frame];
      own += piece[frame] * piece[frame];
    }
  }
  return both / std::sqrt(own);
}

// Needs next_ to be set already. The first frame is all tail, the middle one half of each, and
// after joint_ frames the piece goes on alone.
void SteadyPitch::join() {
  for (std::uint32_t i = 0; i < piece_.channels(); ++i) {
    float* const piece = piece_.samples()[i] + next_;
    const float* const tail = tail_.samples()[i];
    for (std::uint32_t frame = 0; frame < joint_; ++frame)
      piece[frame] =
          tail[frame] + (piece[frame] - tail[frame]) * static_cast<float>(frame) / static_cast<float>(joint_);
  }
}
