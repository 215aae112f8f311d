/*
 * Publishes what is known of a movie whose data is still arriving: which tables it needs, how much
 * has loaded, whether it can play through, and the time tables of tracks and media. The second
 * half deals with a KMMovieStatus, whose properties are read, written and listened to either for
 * the whole or for one data container chosen by index. Calls go through enter with their arguments
 * unchanged. Results come back through pointers because the return value is the error.
 */
#include "kinemo/arriving_movies.h"
#include "entry/enter.h"
#include "moviefile/movie_status.h"

// A false answer and a failed call are different things, so check the returned error before
// trusting the bool. The same holds for the other functions here that answer through a pointer.
OSErr KMMovieNeedsTimeTable(Movie movie, bool* needs) {
  return enter(KMMovieNeedsTimeTable_priv, movie, needs);
}
OSErr KMMovieNeedsTimeToExtentTable(Movie movie, bool* needs) {
  return enter(KMMovieNeedsTimeToExtentTable_priv, movie, needs);
}
OSErr GetMaxLoadedTimeInMovie(Movie movie, TimeValue* time) {
  return enter(GetMaxLoadedTimeInMovie_priv, movie, time);
}
// Adds flags and one importer to the arguments of GetMaxLoadedTimeInMovie.
// PrivateGetMovieLoadState takes a similar pair.
OSErr PrivateGetMaxLoadedTimeInMovie(Movie movie, TimeValue* time, std::uint32_t flags,
                                     ComponentInstance exceptImporter) {
  return enter(PrivateGetMaxLoadedTimeInMovie_priv, movie, time, flags, exceptImporter);
}
// The data reference is a type and a handle, and both are needed to name it. The offset is a
// signed 32-bit number, so 2147483647 is the furthest position it can express.
OSErr KMGetDataRefMaxFileOffset(Movie movie, OSType dataRefType, Handle dataRef, std::int32_t* offset) {
  return enter(KMGetDataRefMaxFileOffset_priv, movie, dataRefType, dataRef, offset);
}
// The loaded time is an input although it is passed by pointer, as the const shows. The answer is
// written to canPlayThrough.
OSErr KMCanMoviePlayThrough(Movie movie, const TimeValue* loadedTime, bool* canPlayThrough) {
  return enter(KMCanMoviePlayThrough_priv, movie, loadedTime, canPlayThrough);
}
OSErr SetMovieUseTrackForTimeTableCallBack(Movie movie, UseThisTrackForTimeTableUPP procedure, Word refCon) {
  return enter(SetMovieUseTrackForTimeTableCallBack_priv, movie, procedure, refCon);
}
// The table goes into a handle that the caller provides. A handle stays valid when its block is
// resized, so it can be passed by value, while the row length needs a pointer. The caller needs
// that row length to find where one row of the table ends and the next begins.
OSErr MakeTrackTimeTable(Track track, Handle offsets, TimeValue start, TimeValue end, TimeValue increment,
                         std::int16_t first, std::int16_t last, std::int32_t* rowLength) {
  return enter(MakeTrackTimeTable_priv, track, offsets, start, end, increment, first, last, rowLength);
}
// Takes the same arguments as MakeTrackTimeTable except that it starts from a media, so start, end
// and increment come with no track to relate them to.
OSErr MakeMediaTimeTable(Media media, Handle offsets, TimeValue start, TimeValue end, TimeValue increment,
                         std::int16_t first, std::int16_t last, std::int32_t* rowLength) {
  return enter(MakeMediaTimeTable_priv, media, offsets, start, end, increment, first, last, rowLength);
}
OSErr KMMovieStatusGetPropertyInfo(KMMovieStatus status, OSType propertyClass, OSType property, OSType* type,
                                   std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMMovieStatusGetPropertyInfo_priv, status, propertyClass, property, type, size, flags);
}
// The status takes the place that the movie has in KMGetMovieProperty; the remaining arguments
// follow the same pattern of class, code, size, buffer and size used.
OSErr KMMovieStatusGetProperty(KMMovieStatus status, OSType propertyClass, OSType property,
                               std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  return enter(KMMovieStatusGetProperty_priv, status, propertyClass, property, size, value, sizeUsed);
}
OSErr KMMovieStatusSetProperty(KMMovieStatus status, OSType propertyClass, OSType property,
                               std::uint32_t size, const void* value) {
  return enter(KMMovieStatusSetProperty_priv, status, propertyClass, property, size, value);
}
OSErr KMMovieStatusAddPropertyListener(KMMovieStatus status, OSType propertyClass, OSType property,
                                       KMMovieStatusPropertyListenerUPP listener, Word refCon) {
  return enter(KMMovieStatusAddPropertyListener_priv, status, propertyClass, property, listener, refCon);
}
// The listener type belongs to movie statuses and is distinct in name from those for movies and
// tracks, but removal again needs both listener and refCon.
OSErr KMMovieStatusRemovePropertyListener(KMMovieStatus status, OSType propertyClass, OSType property,
                                          KMMovieStatusPropertyListenerUPP listener, Word refCon) {
  return enter(KMMovieStatusRemovePropertyListener_priv, status, propertyClass, property, listener, refCon);
}
// The index stands directly after the status and chooses the container; from there on the
// arguments match KMMovieStatusGetPropertyInfo. There are no listener calls for a single container
// in this group.
OSErr KMMovieStatusGetDataContainerPropertyInfo(KMMovieStatus status, std::int32_t index,
                                                OSType propertyClass, OSType property, OSType* type,
                                                std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMMovieStatusGetDataContainerPropertyInfo_priv, status, index, propertyClass, property, type,
               size, flags);
}
OSErr KMMovieStatusGetDataContainerProperty(KMMovieStatus status, std::int32_t index, OSType propertyClass,
                                            OSType property, std::uint32_t size, void* value,
                                            std::uint32_t* sizeUsed) {
  return enter(KMMovieStatusGetDataContainerProperty_priv, status, index, propertyClass, property, size,
               value, sizeUsed);
}
OSErr KMMovieStatusSetDataContainerProperty(KMMovieStatus status, std::int32_t index, OSType propertyClass,
                                            OSType property, std::uint32_t size, const void* value) {
  return enter(KMMovieStatusSetDataContainerProperty_priv, status, index, propertyClass, property, size,
               value);
}
// Flags go in by value and a single word comes back through the pointer, leaving the return value
// free for the error. TaskMovie has the same shape but returns void.
OSErr KMMovieStatusTask(KMMovieStatus status, std::uint32_t flags, std::uint32_t* value) {
  return enter(KMMovieStatusTask_priv, status, flags, value);
}
