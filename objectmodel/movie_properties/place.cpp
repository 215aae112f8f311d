// Where a movie is shown.
#include "host/grevel/geometry.h"
#include "kinemo/matrices.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "objectmodel/messages/location_parameters.h"
#include "objectmodel/movie_properties/property.h"

namespace {

// One that was made flat or narrow to nothing still has its place and its other side.
Rect boxOf(KMOMovieObject& object) {
  Rect box{};
  GetMovieBox_priv(object.movie(), &box);
  if (!EmptyRect(&box)) return box;
  MatrixRecord matrix{};
  // Overwrites the empty box from above. A movie of 320 by 240 whose matrix scales x by 0 and
  // leaves y alone comes out 0 wide and still 240 high.
  GetMovieNaturalBoundsRect_priv(object.movie(), &box);
  GetMovieMatrix_priv(object.movie(), &matrix);
  TransformRect(&matrix, &box, nullptr);
  return box;
}
bool hasPictures(KMOMovieObject& object) {
  Rect bounds{};
  // Asks for the natural bounds and not the box, so a movie that was scaled to nothing still
  // counts as having pictures and can be made larger again.
  GetMovieNaturalBoundsRect_priv(object.movie(), &bounds);
  return !EmptyRect(&bounds);
}

OSErr getPlace(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return KMMessageGetLocationProperty(message, 'rslt', boxOf(object), id);
}
// A movie without pictures is nowhere.
OSErr setPlace(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // Answers noErr without reading the message, so setting a place on a movie with sound alone is
  // quietly ignored.
  if (!hasPictures(object)) return noErr;
  // Starts from the present box because an identifier such as 'left' names only a part of it, and
  // the rest has to come from somewhere.
  Rect box = boxOf(object);
  const OSErr error = KMMessageSetLocationProperty(message, 'data', &box, id);
  if (error != noErr) return error;
  if (const OSErr failed = SetMovieBox_priv(object.movie(), &box)) return failed;
  // Reached only when the new box was accepted, so a refused one does not mark the movie as
  // changed.
  object.TellMovieItHasBeenChanged(false);
  return noErr;
}

OSErr getMatrix(KMOMovieObject& object, OSType, ComponentMessage message) {
  MatrixRecord matrix{};
  GetMovieMatrix_priv(object.movie(), &matrix);
  return setResult(message, 'matr', matrix);
}
OSErr setMatrix(KMOMovieObject& object, OSType, ComponentMessage message) {
  if (!hasPictures(object)) return noErr;
  // The matrix is set and the movie told only if the message held a readable matrix; otherwise
  // change returns the error first.
  return change<MatrixRecord>(message, 'matr', [&](const MatrixRecord& matrix) {
    SetMovieMatrix_priv(object.movie(), &matrix);
    object.TellMovieItHasBeenChanged(false);
  });
}

OSErr getNaturalBounds(KMOMovieObject& object, OSType, ComponentMessage message) {
  Rect bounds{};
  GetMovieNaturalBoundsRect_priv(object.movie(), &bounds);
  return setResult(message, 'gvrt', bounds);
}

constexpr MovieProperty placeRows[] = {
    {'botm', getPlace, setPlace},           {'btrt', getPlace, setPlace}, {'dims', getPlace, setPlace},
    {'hght', getPlace, setPlace},           {'left', getPlace, setPlace}, {'loc ', getPlace, setPlace},
    {'rect', getPlace, setPlace},           {'rght', getPlace, setPlace}, {'top ', getPlace, setPlace},
    {'topl', getPlace, setPlace},           {'widt', getPlace, setPlace}, {'mtrx', getMatrix, setMatrix},
    {'drct', getNaturalBounds, isReadOnly},
};

}  // namespace

constinit const std::span<const MovieProperty> placeProperties(placeRows);
