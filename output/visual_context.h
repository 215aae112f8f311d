// Where a movie's pictures go: a port with its device, or a visual context.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "kinemo/movie_visuals.h"
#include "kinemo/visual_contexts.h"

// A movie keeps its state from its creation to its end.
[[nodiscard]] OSErr movieVisualContextAllocateState(Movie movie);
void movieVisualContextRelease(Movie movie);
void trackVisualContextRelease(Track track);

// Described in kinemo/movie_port.h.
void SetMovieGWorld_priv(Movie movie, CGrafPtr port, GDHandle device);
// Addresses may be NULL. A movie with a visual context has a small world of its own here.
void GetMovieGWorld_priv(Movie movie, CGrafPtr* port, GDHandle* device);
// A movie whose window or offscreen world was closed plays on, and shows nothing. Whoever reads the movie's
// port calls this before.
void leaveClosedPort(Movie movie);
// The same for whoever reads only what this track needs, and comes to the others later. False when a client who heard of it
// has disposed of the movie or the track.
bool leaveClosedPort(Movie movie, Track track);
// Lets the movie draw into a small world of its own, which nobody sees.
[[nodiscard]] OSErr usePlaceholder(Movie movie);
[[nodiscard]] OSErr SetMovieVisualContext_priv(Movie movie, KMVisualContext context);
[[nodiscard]] OSErr GetMovieVisualContext_priv(Movie movie, KMVisualContext* context);

// Whoever shows a movie in a place of its own, such as a view.
class MovieViewer {
 public:
  // Somebody else is to show the movie. Answers whether it belonged to the viewer, and now to the caller.
  virtual bool giveUp() = 0;
  virtual void movieEnds() = 0;
  // The movie has another port or visual context.
  virtual void movieDrawsElsewhere() = 0;
  // What the movie's matrix is without the viewer's placing.
  virtual MatrixRecord ownMatrix(Movie movie) const = 0;
  // Places the movie anew.
  virtual void setOwnMatrix(const MatrixRecord& matrix) = 0;

 protected:
  ~MovieViewer() = default;
};
MovieViewer* viewerOf(Movie movie);  // NULL: none
void setViewer(Movie movie, MovieViewer* viewer);
// The matrix to store and to copy: a movie does not get another size because somebody looks at it.
MatrixRecord ownMatrixOf(Movie movie);
void setOwnMatrixOf(Movie movie, const MatrixRecord& matrix);

// In between, what the movie shows is not composed anew after each change, but once at the end.
void movieVisualContextBeginDelayRecalc(Movie movie, bool isPending);
void movieVisualContextEndDelayRecalc(Movie movie);

// The same around changes of where the movie is.
void movieVisualContextBeginSpatialChanges(Movie movie);
[[nodiscard]] OSErr movieVisualContextEndSpatialChanges(Movie movie);

// Things that a pass over a movie may still draw in: they go at its end.
struct RetiredVisuals {
  std::vector<OwnedInstance> units;
  std::vector<CGrafPtr> worlds;
};

// Lives as long as a pass of movie tasking. What the movie drew into at its beginning stays until the end,
// also when the movie gets another context meanwhile, or goes. Begin it while the client's port is current.
class MovieVisualUse {
 public:
  explicit MovieVisualUse(Movie movie);
  ~MovieVisualUse();
  MovieVisualUse(const MovieVisualUse&) = delete;
  MovieVisualUse& operator=(const MovieVisualUse&) = delete;

 private:
  friend void useClientPort();
  const Movie movie_;
  RetiredVisuals retired_;
  CGrafPtr clientPort_ = nullptr;
  GDHandle clientDevice_ = nullptr;
  const MovieVisualUse* const outer_;  // of the same thread
};
// During a pass: makes the port current that was so before it, since a client that is called must not see
// worlds of the library.
void useClientPort();
// After the drawing of each pass: shows what was drawn, if something was. The movie may be gone then.
void movieVisualContextPostRender(Movie movie, bool drew);

// The movie covers another part of the display now.
void movieVisualContextDisplayBoundsRgnChanged(Movie movie);
// Works out anew whether the track has something to show when the movie plays from a time at a rate.
void trackVisualContextUpdateActiveState(Track track, Fixed rate, TimeValue time);

// The movie's user data, which may say how it is shown, has changed.
void movieVisualContextMovieUserDataChanged(Movie movie);

// Builds the chain that composes the pictures anew.
[[nodiscard]] OSErr movieVisualContextRecalc(Movie movie);

// The properties of class 'visu' that movies and tracks leave to what shows them: the arguments are those of
// the property calls. noSuchProperty for an unknown identifier. The setter of movies tells their listeners
// itself.
[[nodiscard]] OSErr movieVisualContextGetPropertyInfo(Movie movie, OSType propertyClass, OSType property,
                                                      OSType* type, std::uint32_t* size,
                                                      std::uint32_t* flags);
[[nodiscard]] OSErr movieVisualContextGetProperty(Movie movie, OSType propertyClass, OSType property,
                                                  std::uint32_t size, void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr movieVisualContextSetProperty(Movie movie, OSType propertyClass, OSType property,
                                                  std::uint32_t size, const void* value);
[[nodiscard]] OSErr trackVisualContextGetPropertyInfo(Track track, OSType propertyClass, OSType property,
                                                      OSType* type, std::uint32_t* size,
                                                      std::uint32_t* flags);
[[nodiscard]] OSErr trackVisualContextGetProperty(Track track, OSType propertyClass, OSType property,
                                                  std::uint32_t size, void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr trackVisualContextSetProperty(Track track, OSType propertyClass, OSType property,
                                                  std::uint32_t size, const void* value);

// The movie time of the picture that was shown last; a scale of 0 when there was none. -1 when nobody knows.
[[nodiscard]] OSErr movieVisualContextGetLastMovieTime(Movie movie, TimeRecord* time);
// The movie's time has jumped: the picture that is seen belongs to another one.
void movieVisualContextTimeChanged(Movie movie);
