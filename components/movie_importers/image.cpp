// A picture is a movie of one frame, which plays from where the picture is.
#include "importer.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/graphics_importers.h"

OSErr importImage(const ImportCall& call) {
  constexpr TimeScale timeScale = 600;
  constexpr TimeValue second = timeScale;
  OwnedInstance image;
  OSErr error = GetGraphicsImporterForDataRef(call.dataRef, call.dataRefType, image.out());
  if (error != noErr) return error;
  OwnedHandle description;
  std::int64_t start = 0, size = 0;
  error = static_cast<OSErr>(GraphicsImportGetImageDescription(image, description.out()));
  if (error == noErr) error = static_cast<OSErr>(GraphicsImportGetDataOffsetAndSize64(image, &start, &size));
  if (error == noErr && (!Handle{description} || size <= 0 || size > INT32_MAX)) error = noMovieFound;
  if (error != noErr) return error;
  const auto& picture = *reinterpret_cast<const ImageDescription*>(*Handle{description});
  const Track track = NewMovieTrack(call.movie, picture.width << 16, picture.height << 16, 0);
  if (!track) return GetMoviesError();
  const Media media = NewTrackMedia(track, 'vide', timeScale, call.dataRef, call.dataRefType);
  if (media) {
    SampleRefRecord sample{};
    sample.dataOffset = start;
    sample.dataSize = static_cast<std::uint32_t>(size);
    sample.durationPerSample = second;
    sample.numberOfSamples = 1;
    error = AddMediaSampleReferences64(media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                                       1, &sample, nullptr);
  } else {
    error = GetMoviesError();
  }
  return finishTrack(call, track, error);
}
