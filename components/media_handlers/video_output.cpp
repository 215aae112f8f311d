/*
 * Finds where on a video output device a movie's pictures belong. It asks the device for its
 * graphics world, fits the movie's box into the bounds of that port and carries the track's matrix
 * and the clip region over with it. The region handed back is still owned by the object.
 */
#include "video_output.h"

#include <algorithm>

#include "host/grevel/regions.h"
#include "host/grevel/worlds.h"
#include "kinemo/calls/video_output.h"
#include "kinemo/matrices.h"
#include "kinemo/movie_regions.h"

namespace {

// As large as fits, in its own proportions.
Rect fitted(const Rect& box, const Rect& bounds) {
  const int width = box.right - box.left, height = box.bottom - box.top;
  // A box of 320 by 240 in bounds of 720 by 480 takes the smaller of 2.25 and 2.0: it becomes 640
  // by 480 and starts at column 40. Neither side of the box may be 0 here.
  const double scale = std::min(double(bounds.right - bounds.left) / width,  //
                                double(bounds.bottom - bounds.top) / height);
  const int left = bounds.left + static_cast<int>((bounds.right - bounds.left - width * scale) / 2),
            top = bounds.top + static_cast<int>((bounds.bottom - bounds.top - height * scale) / 2);
  return {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
          static_cast<std::int16_t>(top + height * scale), static_cast<std::int16_t>(left + width * scale)};
}

}  // namespace

std::optional<DrawingPlace> VideoOutput::placeLike(const DrawingPlace& inMovie, Movie movie) {
  GWorldPtr world = nullptr;
  if (!output_ || KMVideoOutputGetGWorld(output_, &world) != noErr || !IsValidPort(world)) return {};
  Rect box{}, bounds{};
  GetMovieBox(movie, &box);
  GetPortBounds(world, &bounds);
  if (EmptyRect(&box) || EmptyRect(&bounds)) return {};
  const Rect place = fitted(box, bounds);
  DrawingPlace like{world, GetGWorldDevice(world), inMovie.matrix, nullptr};
  MatrixRecord way;
  RectMatrix(&way, &box, &place);
  // A point goes through the movie's port first and from there to the device.
  ConcatMatrix(&way, &like.matrix);
  if (inMovie.clip) {
    clip_.reset(NewRgn());
    if (!clip_) return {};
    CopyRgn(inMovie.clip, clip_.get());
    MapRgn(clip_.get(), &box, &place);
    like.clip = clip_.get();
  }
  return like;
}
