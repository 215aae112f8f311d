// Edits that play faster or slower, at the sound's own pitch: pieces of it at the usual speed, each joined with the one
// before it where the two are most alike. What is read does not depend on what was read before, but for the joints.
#include <algorithm>
#include <cmath>
#include <utility>

#include "handler.h"
#include "kinemo/movie_properties.h"
#include "kinemo/tracks.h"
#include "sound_source.h"

namespace {

// In seconds: how long a piece is heard, how long two of them are heard together, and how far one may be moved for that,
// which is one wave of a deep voice.
constexpr double pieceLength = 0.04, jointLength = 0.012, farthestJoint = 0.015;

std::int64_t framesOf(double seconds, double rate) {
  return std::max<std::int64_t>(std::llround(seconds * rate), 1);
}

}  // namespace

bool SoundSource::keepsPitch() const {
  bool keeps = false;
  const Track track = handler_.display.track;
  return track &&
         KMGetMovieProperty(GetTrackMovie(track), 'audi', 'aucp', sizeof keeps, &keeps, nullptr) == noErr &&
         keeps;
}

// It plays nothing from outside of its edit.
SoundSource::Stretch SoundSource::pieceOf(const Description& description, const Stretch& stretch,
                                          std::int64_t number) {
  const double rate = frameRate(), usual = description.stretch;
  const auto before = static_cast<double>(number * framesOf(pieceLength, rate)) / rate;
  const auto joint = joints_.find(number);
  const double moved = joint == joints_.end() ? 0 : static_cast<double>(joint->second) / rate;
  const double end = stretch.mediaStart +
                     (static_cast<double>(stretch.end) / rate - stretch.start) * stretch.speed -
                     (pieceLength + jointLength) * usual;
  Stretch piece = stretch;
  piece.start += before;
  piece.speed = usual;
  piece.mediaStart = std::max(std::min(stretch.mediaStart + before * stretch.speed + moved * usual, end),
                              stretch.mediaStart);
  return piece;
}

// How many frames later in the media the piece has to begin.
std::int64_t SoundSource::findJoint(const Description& description, const Stretch& stretch,
                                    std::int64_t number) {
  const double rate = frameRate();
  const auto first = std::llround(stretch.start * rate) + number * framesOf(pieceLength, rate);
  const auto length = static_cast<std::size_t>(framesOf(jointLength, rate)),
             farthest = static_cast<std::size_t>(framesOf(farthestJoint, rate));
  if (readAtSpeed(description, pieceOf(description, stretch, number - 1), first,
                  static_cast<std::uint32_t>(length)) != FoundSound::sound)
    return 0;
  const std::vector<std::vector<float>> tail = samples_;
  if (readAtSpeed(description, pieceOf(description, stretch, number), first,
                  static_cast<std::uint32_t>(length + farthest)) != FoundSound::sound)
    return 0;
  std::size_t best = 0;
  float most = -1;
  for (std::size_t shift = 0; shift < farthest; ++shift) {
    float both = 0, own = 1e-9f;
    for (std::size_t channel = 0; channel < tail.size(); ++channel) {
      const float *const piece = samples_[channel].data() + shift, *const before = tail[channel].data();
      for (std::size_t i = 0; i < length; i += 2) {
        both += piece[i] * before[i];
        own += piece[i] * piece[i];
      }
    }
    if (const float alike = both / std::sqrt(own); alike > most) {
      most = alike;
      best = shift;
    }
  }
  return static_cast<std::int64_t>(best);
}

FoundSound SoundSource::readAtOwnPitch(const Description& description, const Stretch& stretch,
                                       std::int64_t first, std::uint32_t frames) {
  constexpr std::size_t mostJoints = 1000;  // more than are read ahead
  const std::array<double, 3> edit{stretch.start, stretch.mediaStart, stretch.speed};
  if (std::exchange(joined_, edit) != edit) joints_.clear();
  const double rate = frameRate();
  const std::int64_t start = std::llround(stretch.start * rate), length = framesOf(pieceLength, rate),
                     joint = framesOf(jointLength, rate);
  std::vector<std::vector<float>> all(description.samples.channelsPerFrame, std::vector<float>(frames));
  FoundSound found = FoundSound::silence;
  for (std::uint32_t done = 0; done < frames;) {
    const std::int64_t inEdit = std::max<std::int64_t>(first + done - start, 0), number = inEdit / length,
                       inPiece = inEdit % length;
    const auto count = static_cast<std::uint32_t>(std::min<std::int64_t>(frames - done, length - inPiece));
    if (number > 0 && !joints_.contains(number)) {
      const std::int64_t moved = findJoint(description, stretch, number);
      joints_[number] = moved;
      if (joints_.size() > mostJoints) joints_.erase(joints_.begin());
    }
    // Adds a piece, which becomes louder or softer while it is joined.
    const auto add = [&](std::int64_t piece, std::uint32_t size, auto gainAt) {
      const FoundSound one =
          readAtSpeed(description, pieceOf(description, stretch, piece), first + done, size);
      if (one == FoundSound::sound) {
        for (std::size_t channel = 0; channel < all.size(); ++channel) {
          for (std::uint32_t i = 0; i < size; ++i)
            all[channel][done + i] += samples_[channel][i] * gainAt(inPiece + i);
        }
      }
      found = one == FoundSound::nothing ? one : std::max(found, one);
      return one != FoundSound::nothing;
    };
    const auto rising = [&](std::int64_t at) {
      return number == 0 ? 1 : std::min(static_cast<float>(at) / static_cast<float>(joint), 1.0f);
    };
    if (!add(number, count, rising)) return found;
    if (number > 0 && inPiece < joint) {
      const auto both = static_cast<std::uint32_t>(std::min<std::int64_t>(count, joint - inPiece));
      if (!add(number - 1, both, [&](std::int64_t at) { return 1 - rising(at); })) return found;
    }
    done += count;
  }
  samples_ = std::move(all);
  return found;
}
