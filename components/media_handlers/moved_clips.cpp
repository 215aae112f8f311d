#include "moved_clips.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "handler.h"
#include "host/limited.h"
#include "moved_data.h"

namespace {

// In the order of the file, each sample once: a project can have them in any order, and again.
std::vector<SampleRow> inOrder(std::vector<SampleRow> rows) {
  std::ranges::sort(rows, {}, &SampleRow::start);
  std::vector<SampleRow> ordered;
  for (const SampleRow& row : rows) {
    const std::int64_t known =
        ordered.empty() ? 0 : std::max<std::int64_t>(0, ordered.back().end() - row.start);
    if (known >= row.size) continue;
    ordered.push_back(
        {row.start + known, row.size - known, row.count - limitedProduct(known, row.count) / row.size});
  }
  return ordered;
}

// Whether these bytes of two rows begin samples of one size.
bool areAlike(const SampleRow& a, std::int64_t inA, const SampleRow& b, std::int64_t inB) {
  const auto product = [](std::int64_t x, std::int64_t y) {
    return static_cast<std::uint64_t>(x) * static_cast<std::uint64_t>(y);
  };
  const auto isBeginning = [&](const SampleRow& row, std::int64_t in) {
    return in == 0 || product(in, row.count) % static_cast<std::uint64_t>(row.size) == 0;
  };
  return product(a.size, b.count) == product(b.size, a.count) && isBeginning(a, inA) && isBeginning(b, inB);
}

using Stretches = std::vector<MovedStretch>;

bool haveOneSize(const std::vector<SampleRow>& rows) {
  return std::ranges::all_of(rows, [&](const SampleRow& row) { return areAlike(row, 0, rows.front(), 0); });
}

// Finds out where the samples of a clip lie in one track of its file.
class Search {
 public:
  Search(const SoughtClip& clip, const TrackRows& rows, const TrackRows& track, ComponentInstance file,
         MovedClip& known, Stretches* refused)
      : sought_(clip),
        clip_(rows),
        track_(track),
        file_(file),
        known_(known),
        steps_(known.searched->steps),
        refused_(refused) {}

  // Their stretches, with those of the clip's other tracks; empty when they are not there.
  Stretches find() const {
    if (clip_.all().empty() || track_.all().empty()) return {};
    std::vector<std::int64_t> likely{track_.start() - clip_.start(), track_.end() - clip_.end()};
    if (!known_.stretches.empty()) likely.insert(likely.begin(), known_.stretches.front().distance);
    for (const std::int64_t distance : likely) {
      if (Stretches found = findAt(distance); !found.empty()) return found;
    }
    if (known_.by != MovedBy::marks && !sought_.rows.areOfOneSize) return findBySizes();
    if (clip_.size() == track_.size()) return findWhole();
    if (known_.by == MovedBy::sizes) return {};  // marks are looked for in all of the file
    Stretches found = known_.by == MovedBy::marks ? findByMark() : Stretches();
    return found.empty() ? findParts() : found;
  }

 private:
  static constexpr std::size_t mostSteps = 100'000'000;

  // Lays the clip's rows, from one on, over the track's samples behind so many bytes, and answers which is the first that does
  // not fit. Adds where they lie.
  std::size_t lay(std::size_t first, std::size_t last, std::int64_t before, Stretches* stretches) const {
    if (before < 0 || before >= track_.size()) return first;
    auto there = track_.rowBehind(before);
    std::int64_t in = before - there->before;
    for (std::size_t i = first; i < last; ++i) {
      const SampleRow& row = clip_.all()[i];
      for (std::int64_t done = 0; done < row.size;) {
        ++steps_;
        if (in == there->size) {
          if (++there == track_.all().end()) return i;
          in = 0;
        }
        if (!areAlike(row, done, *there, in)) return i;
        const std::int64_t size = std::min(row.size - done, there->size - in), start = row.start + done;
        if (stretches) stretches->push_back({start, start + size, there->start + in - start});
        done += size;
        in += size;
      }
    }
    return last;
  }
  // Of samples that lie side by side none is missing.
  bool canBeCut(std::size_t row) const { return clip_.all()[row].start != clip_.all()[row - 1].end(); }

  // With the other tracks' stretches, if the marks agree.
  Stretches checked(Stretches own) const {
    constexpr std::int64_t leastSize = 16;  // less can be there by chance
    Stretches all = known_.stretches;
    all.insert(all.end(), own.begin(), own.end());
    if (!joinStretches(&all) || all == *refused_) return {};
    *refused_ = all;
    const auto areThere = [&](const Stretches& stretches) {
      const MovedMarks marks = sought_.marks.compareMoved(file_, stretches, sought_.marksOfPlayed);
      if (!marks.areAlike || (known_.stretches.empty() && marks.sizeOfSame < leastSize)) return false;
      const bool isAnyTelling = std::ranges::any_of(
          marks.telling, [&](std::int64_t place) { return track_.bytesBefore(place).has_value(); });
      return isAnyTelling || (known_.by == MovedBy::anything && marks.areAllKnown);
    };
    return areThere(withAllAround(all)) || areThere(all) ? all : Stretches();
  }

  // All lies so much further on.
  Stretches findAt(std::int64_t distance) const {
    const std::size_t count = clip_.all().size();
    Stretches stretches;
    for (std::size_t first = 0, end = 0; first < count; first = end) {
      for (end = first + 1; end < count && !canBeCut(end);) ++end;
      const std::optional<std::int64_t> before = track_.bytesBefore(clip_.all()[first].start + distance);
      if (!before || lay(first, end, *before, &stretches) < end || stretches.back().distance != distance)
        return {};
    }
    return checked(std::move(stretches));
  }
  Stretches findWhole() const {
    Stretches stretches;
    const std::size_t count = clip_.all().size();
    return lay(0, count, 0, &stretches) == count ? checked(std::move(stretches)) : Stretches();
  }

  // Rows of the clip that fit side by side into the track.
  struct Fit {
    std::size_t end;          // the first row that does not
    std::int64_t before = 0;  // how many bytes of the track come before them
    std::int64_t beside = 0;  // how far they are from where the clip's other tracks say
    bool isOnly = false;      // that fits so well
  };
  // The longest one from a row on, behind so many bytes of the track.
  Fit findFit(std::size_t first, std::int64_t least) const {
    const std::vector<TrackRow>& clip = clip_.all();
    Fit best{first};
    for (auto row = track_.rowBehind(least); row != track_.all().end() && steps_ < mostSteps; ++row) {
      // A part can also begin among samples of one size.
      const std::int64_t count = areAlike(clip[first], 0, *row, 0) ? row->count : 0;
      steps_ += static_cast<std::size_t>(count) + 1;
      for (std::int64_t i = 0; i < count && steps_ < mostSteps; ++i) {
        const std::int64_t inRow = row->size * i / count, before = row->before + inRow;
        const std::size_t end = before < least ? first : lay(first, clip.size(), before, nullptr);
        if (end < best.end || end == first) continue;
        const std::int64_t beside =
            isBesideKnown() ? std::abs(row->start + inRow - placeBeside(clip[first])) : 0;
        if (end == best.end && beside > best.beside) continue;
        best = {end, before, beside, end > best.end || beside < best.beside};
      }
    }
    return best;
  }
  // Packed samples have sizes of their own. Between the parts that a film has of its clip others may lie.
  Stretches findBySizes() const {
    const std::vector<TrackRow>& clip = clip_.all();
    Stretches stretches;
    std::int64_t least = 0;
    for (std::size_t first = 0; first < clip.size();) {
      const Fit fit = findFit(first, least);
      std::size_t end = fit.end;
      while (end < clip.size() && end > first && !canBeCut(end)) --end;
      if (!fit.isOnly || end == first || steps_ >= mostSteps) return {};  // most can have one size
      // Those before a cut can also have the sizes of what lies before the next part.
      std::size_t cut = first;
      while (cut > 0 && (cut == first || !canBeCut(cut))) --cut;
      if (!isBesideKnown() && cut < first &&
          lay(cut, first, fit.before - clip[first].before + clip[cut].before, nullptr) == first)
        return {};
      lay(first, end, fit.before, &stretches);
      least = fit.before + clip[end - 1].before + clip[end - 1].size - clip[first].before;
      first = end;
    }
    return checked(std::move(stretches));
  }

  // Nothing when there are too many, since the mark begins with silence or one colour.
  std::optional<std::vector<std::int64_t>> placesNear(const ClipMark& mark) const {
    constexpr std::int64_t farthest = 8 << 20;  // the index of a film of several hours has less
    constexpr std::size_t bytesInStep = 8;      // of those that are read
    const std::int64_t start = std::max(track_.start(), limitedDifference(mark.start, farthest)),
                       end = std::min(track_.end(), limitedSum(mark.start, farthest));
    if (start >= end || steps_ >= mostSteps) return std::nullopt;
    steps_ += static_cast<std::size_t>(end - start) / bytesInStep;
    std::vector<std::int64_t> places = placesOf(mark, file_, start, end);
    return places.size() < mostPlacesOfMark ? std::optional(std::move(places)) : std::nullopt;
  }

  // The mark can lie around the clip, when its film has others of its samples.
  Stretches findByMark() const {
    for (const bool isOwn : {true, false}) {
      for (const ClipMark& mark : sought_.marks.all()) {
        if (mark.all == 0 || clip_.bytesBefore(mark.start).has_value() != isOwn) continue;
        const auto places = placesNear(mark);
        if (!places) continue;
        Stretches only;
        for (const std::int64_t place : *places) {
          Stretches found = findAt(place - mark.start);
          if (found.empty()) continue;
          if (!only.empty()) return {};
          only = std::move(found);
        }
        return only;
      }
    }
    return {};
  }

  // Whether a mark of the clip's own samples lies behind so many of the track's bytes, and tells that.
  Likeness likenessBehind(const ClipMark& mark, std::int64_t before) const {
    if (before < 0 || before + mark.size > track_.size()) return Likeness::other;
    const std::int64_t end = mark.start + mark.size;
    Stretches bytes;
    auto there = track_.rowBehind(before);
    for (std::int64_t at = mark.start, in = before - there->before; at < end; in = 0, ++there) {
      const std::int64_t next = std::min(end, at + there->size - in);
      bytes.push_back({at, next, there->start + in - at});
      at = next;
    }
    return likenessAt(file_, mark, bytes);
  }
  std::optional<std::int64_t> findOnly(const ClipMark& mark, std::int64_t least) const {
    const auto places = placesNear(mark);
    std::optional<std::int64_t> only;
    for (const std::int64_t place : places ? *places : std::vector<std::int64_t>()) {
      const std::optional<std::int64_t> before = track_.bytesBefore(place);
      if (!before || *before < least || likenessBehind(mark, *before) != Likeness::same) continue;
      if (only) return std::nullopt;
      only = before;
    }
    return only;
  }

  // Silence, and pictures of one colour, lie alike in many places: the right one is beside the clip's other tracks.
  bool isBesideKnown() const { return known_.by == MovedBy::anything && !known_.stretches.empty(); }
  std::int64_t placeBeside(const TrackRow& row) const {
    const auto next = std::ranges::upper_bound(known_.stretches, row.start, {}, &MovedStretch::start);
    return limitedSum(row.start, (next == known_.stretches.begin() ? *next : next[-1]).distance);
  }

  // How many of the clip's own bytes come before a mark; none when that tells nothing, or its end lies in a picture.
  std::optional<std::int64_t> ownBefore(const ClipMark& mark) const {
    const std::optional<std::int64_t> before = clip_.bytesBefore(mark.start);
    const bool isOwn =
        mark.all != 0 && before && clip_.bytesBefore(mark.start + mark.size - 1) == *before + mark.size - 1;
    return isOwn ? before : std::nullopt;
  }
  // The rows behind one, up to another, before which others may lie.
  std::vector<std::size_t> cutsBetween(std::size_t row, std::size_t last) const {
    std::vector<std::size_t> cuts;
    while (++row <= last) {
      if (canBeCut(row)) cuts.push_back(row);
    }
    return cuts;
  }
  // Nothing is missing between two marks when the track has as many bytes there as the clip. Else there must be one place where
  // that can be. Silence may lie a little beside its place, and what follows goes by its own marks.
  Stretches findParts() const {
    const std::vector<TrackRow>& clip = clip_.all();
    const std::vector<ClipMark>& marks = sought_.marks.all();
    Stretches stretches;
    std::size_t laid = 0;     // so many rows have their places
    std::size_t marked = 0;   // the last row that a mark has told of
    std::int64_t others = 0;  // so many bytes of the track before that are not the clip's
    // The clip's other tracks tell about where it is. Of pictures each is another one, even where they begin alike.
    bool isGuessed = isBesideKnown() && sought_.mediaType == 'soun';
    if (isGuessed)
      others = std::min(track_.rowAt(placeBeside(clip.front())).before, track_.size() - clip_.size());
    bool isKnown =
        isGuessed && std::ranges::none_of(marks, [](const ClipMark& mark) { return mark.all != 0; });
    const auto layUpTo = [&](std::size_t end) {
      return lay(laid, end, clip[laid].before + others, &stretches) == end;
    };
    for (const ClipMark& mark : marks) {
      const std::optional<std::int64_t> own = ownBefore(mark);
      if (!own) continue;
      const std::size_t row = static_cast<std::size_t>(clip_.rowBehind(*own) - clip.begin());
      const Likeness here = isKnown || isGuessed ? likenessBehind(mark, *own + others) : Likeness::other;
      if (here == Likeness::other) {
        const std::optional<std::int64_t> before = findOnly(mark, isKnown ? *own + others : 0);
        if (!before) continue;
        const std::vector<std::size_t> cuts = cutsBetween(marked, row);
        if (cuts.size() != (isKnown ? 1 : 0) && !isGuessed) return {};
        if (!cuts.empty() && isKnown) {
          if (!layUpTo(cuts.front())) return {};
          laid = cuts.front();
        }
        others = *before - *own;
        isGuessed = false;
      }
      isKnown = true;
      marked = row;
    }
    // The last mark is at the clip's end, but can reach into another track.
    const bool isWhole = isKnown && (isBesideKnown() || cutsBetween(marked, clip.size() - 1).empty());
    return isWhole && layUpTo(clip.size()) ? checked(std::move(stretches)) : Stretches();
  }

  const SoughtClip& sought_;
  const TrackRows& clip_;
  const TrackRows& track_;
  const ComponentInstance file_;
  MovedClip& known_;
  std::size_t& steps_;
  Stretches* const refused_;  // where the marks did not agree: tracks can have the same samples
};

}  // namespace

SoughtRows::SoughtRows(const std::vector<SampleRow>& rows, const std::vector<SampleRow>& ofPlayed)
    : all(inOrder(rows)),
      played(inOrder(ofPlayed)),
      areAllPlayed(ofPlayed == rows),
      areOfOneSize(haveOneSize(rows)) {}

void findMoved(const SoughtClip& clip, ComponentInstance file, MovedClip* moved) {
  Stretches refused;
  for (const DataUser& each : moved->tracks) {
    MediaHandler* const handler = handlerBehind(each.media);
    if (!handler || handler->kind->type != clip.mediaType) continue;
    auto& tracks = moved->searched->tracks;
    auto track = tracks.find({handler, each.dataRefIndex});
    if (track == tracks.end()) {
      track =
          tracks.emplace(std::pair(handler, each.dataRefIndex), handler->samples().rowsIn(each.dataRefIndex))
              .first;
    }
    Stretches found = Search(clip, clip.rows.all, track->second, file, *moved, &refused).find();
    if (found.empty() && !clip.rows.areAllPlayed) {
      // What was cut off may have changed. Where that is, nobody can tell unless all has moved alike.
      found = Search(clip, clip.rows.played, track->second, file, *moved, &refused).find();
      if (withAllAround(found).size() != 1) continue;
    }
    if (found.empty()) continue;
    moved->stretches = std::move(found);
    moved->track = &each;
    return;
  }
}
