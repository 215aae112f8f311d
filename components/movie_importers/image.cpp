// A picture is a movie of one frame, which plays from where the picture is if a codec can read it there.
#include <utility>

#include "host/grevel/worlds.h"
#include "importer.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/graphics_importers.h"
#include "kinemo/offscreen_worlds.h"
#include "made_samples.h"

namespace {

constexpr TimeScale imageTimeScale = 600;
// As many units as the scale has in a second, so the picture lasts one second.
constexpr TimeValue duration = imageTimeScale;

struct StoredFrame {
  OwnedHandle description;
  std::int64_t start = 0, size = 0;

  // True only if the importer gives a description and a place for the data, of a size from 1 to
  // INT32_MAX. Otherwise importImage has the picture drawn.
  bool find(ComponentInstance image) {
    return GraphicsImportGetImageDescription(image, description.out()) == noErr && Handle{description} &&
           GraphicsImportGetDataOffsetAndSize64(image, &start, &size) == noErr && size > 0 &&
           size <= INT32_MAX;
  }
};

// The media refers to the picture's own file, and the single sample names offset and size there,
// so no pixels are copied.
OSErr referToFrame(const ImportCall& call, const StoredFrame& frame) {
  const auto& picture = *reinterpret_cast<const ImageDescription*>(*Handle{frame.description});
  // Track sizes are Fixed, with 16 bits of fraction: a width of 640 becomes 640 << 16.
  const Track track = NewMovieTrack(call.movie, picture.width << 16, picture.height << 16, 0);
  if (!track) return GetMoviesError();
  const Media media = NewTrackMedia(track, 'vide', imageTimeScale, call.dataRef, call.dataRefType);
  if (!media) return finishTrack(call, track, GetMoviesError());
  SampleRefRecord sample{};
  sample.dataOffset = frame.start;
  sample.dataSize = static_cast<std::uint32_t>(frame.size);
  sample.durationPerSample = duration;
  sample.numberOfSamples = 1;
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{frame.description});
  return finishTrack(call, track, AddMediaSampleReferences64(media, description, 1, &sample, nullptr));
}

// Of 32 bits, on white, without room between the rows.
OSErr drawPixels(ComponentInstance image, const Rect& bounds, char* pixels) {
  GWorldPtr world = nullptr;
  OSErr error = KMNewGWorldFromPtr(&world, 32, &bounds, nullptr, nullptr, 0, pixels, 4 * bounds.right);
  if (error != noErr) return error;
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&port, &device);
  // EraseRect works on the current port, so the world is made current for it and the caller's port
  // and device are put back before the importer draws. Where the picture is transparent, the white
  // remains.
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
  SetGWorld(port, device);
  error = static_cast<OSErr>(GraphicsImportSetGWorld(image, world, nullptr));
  // Scales the picture to the bounds, which lets the same function draw a small trial as well as
  // the full size.
  if (error == noErr) error = static_cast<OSErr>(GraphicsImportSetBoundsRect(image, &bounds));
  if (error == noErr) error = static_cast<OSErr>(GraphicsImportDraw(image));
  DisposeGWorld(world);
  return error;
}

OSErr addDrawnFrame(const ImportCall& call, ComponentInstance image) {
  Rect bounds;
  OSErr error = static_cast<OSErr>(GraphicsImportGetNaturalBounds(image, &bounds));
  if (error != noErr) return error;
  OffsetRect(&bounds, static_cast<std::int16_t>(-bounds.left), static_cast<std::int16_t>(-bounds.top));
  // Counted in 64 bits, as 30000 by 30000 pixels need 3600000000 bytes, which is above INT32_MAX
  // and refused.
  const std::int64_t size = std::int64_t{4} * bounds.right * bounds.bottom;
  if (EmptyRect(&bounds) || size > INT32_MAX) return noMovieFound;
  // A damaged file can claim any size. Whether it can be drawn shows in a small picture too.
  constexpr std::int64_t much = 1 << 28;
  constexpr std::int16_t side = 16;
  char small[4 * side * side];
  // 10000 by 10000 pixels make 400000000 bytes, more than 268435456, so they are tried at 16 by 16
  // in 1024 bytes first. An error there returns before the large block is allocated.
  if (size > much) error = drawPixels(image, {0, 0, side, side}, small);
  if (error != noErr) return error;
  ImageDescription frame{};
  frame.size = sizeof frame;
  // Describes exactly what drawPixels writes: uncompressed, 32 bits deep, without a colour table.
  // The resolution is Fixed, 72 to the inch.
  frame.codec = 'raw ';
  frame.width = bounds.right;
  frame.height = bounds.bottom;
  frame.hRes = frame.vRes = 72 << 16;
  frame.frameCount = 1;
  frame.depth = 32;
  frame.colorTableID = -1;
  OwnedHandle description;
  error = PtrToHand(&frame, description.out(), sizeof frame);
  if (error != noErr) return error;
  MadeTrack made{'vide', bounds.right, bounds.bottom, {{description, size}}, {}, duration};
  made.data.reset(NewHandle(static_cast<Size>(size)));
  if (!Handle{made.data}) return memFullErr;
  error = drawPixels(image, bounds, *Handle{made.data});
  return error == noErr ? addMadeTrack(call, std::move(made)) : error;
}

}  // namespace

// Referring to the stored frame comes first, and drawing is for pictures whose importer cannot
// name one.
OSErr importImage(const ImportCall& call) {
  OwnedInstance image;
  const OSErr error = GetGraphicsImporterForDataRef(call.dataRef, call.dataRefType, image.out());
  if (error != noErr) return error;
  StoredFrame frame;
  return frame.find(image) ? referToFrame(call, frame) : addDrawnFrame(call, image);
}

// In memory a picture lacks the start that its files have.
OSErr importPictureFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                              TimeValue* added, Word, std::uint32_t* did) {
  constexpr Size fileHeadSize = 512;
  if (did) *did = 0;
  if (!data || !movie) return paramErr;
  // The data is appended to 512 zero bytes in a handle of its own, so the caller's handle stays as
  // it was. Declared before the importer, this handle is released after it.
  const OwnedHandle file(NewHandleClear(fileHeadSize));
  if (!file || HandAndHand(data, file) != noErr) return memFullErr;
  const OwnedInstance image(OpenDefaultComponent('grip', 'PICT'));
  if (!image) return noHandlerFound;
  const auto error = static_cast<OSErr>(GraphicsImportSetDataHandle(image, file));
  // There is no data reference that a media could point to, so the picture is drawn even if its
  // frame could be found.
  return error == noErr ? addDrawnFrame({nullptr, 0, movie, usedTrack, start, added}, image) : error;
}
