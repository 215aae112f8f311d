// Makes the thumbnails that files have as their previews: of images and of movies.
#include "host/components.h"
#include "host/grevel/errors.h"
#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/calls/preview_maker.h"
#include "kinemo/data_references.h"
#include "kinemo/graphics_importers.h"
#include "kinemo/movie_pictures.h"
#include "kinemo/movies.h"
#include "kinemo/opening.h"
#include "kinemo/thumbnails.h"

namespace {

// The caller of the component gets the data, and disposes of it.
OSErr makeThumbnail(PicHandle picture, OSType* type, Handle* data, const ICMProgressProcRecord* progress) {
  // Begins empty, to be filled with the thumbnail. It is disposed of on an early return; release()
  // hands it over only after success, so the caller's type and data stay untouched on errors.
  OwnedHandle thumbnail(QRMemNewHandle(0));
  if (!thumbnail) return memFullErr;
  constexpr std::int16_t suitableDepth = 0;
  const OSErr error = MakeThumbnailFromPicture(
      picture, suitableDepth, reinterpret_cast<PicHandle>(static_cast<Handle>(thumbnail)), progress);
  if (error != noErr) return error;
  *type = 'PICT';
  *data = thumbnail.release();
  return noErr;
}

// The importer draws while a port of its own records.
OSErr recordImage(ComponentInstance importer, OwnedHandle* picture) {
  Rect bounds{};
  OSErr error = static_cast<OSErr>(GraphicsImportGetBoundsRect(importer, &bounds));
  if (error != noErr) return error;
  // The port is there for recording, so one pixel is enough. The size of the picture comes from
  // `bounds`.
  constexpr Rect onePixel{0, 0, 1, 1};
  GWorldPtr world = nullptr;
  error = NewGWorld(&world, 32, &onePixel, nullptr, nullptr, 0);
  if (error != noErr) return error;
  CGrafPtr port;
  GDHandle device;
  // Kept to be set again before the new world is disposed of, which must not remain the current
  // one.
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  // An importer draws into the port that it was given, not into the current one, so it has to be
  // told as well.
  GraphicsImportSetGWorld(importer, world, nullptr);
  picture->reset(reinterpret_cast<Handle>(OpenPicture(&bounds)));
  error = *picture ? static_cast<OSErr>(GraphicsImportDraw(importer)) : GVError();
  // Needed after a failed draw too: recording has to end before its port goes, and the picture is
  // not complete until then.
  ClosePicture();
  // Recording can fail without the importer noticing, for lack of memory for instance. An earlier
  // error is kept.
  if (error == noErr) error = GVError();
  SetGWorld(port, device);
  DisposeGWorld(world);
  return error;
}

OSErr makeOfImage(Word, OSType* type, Handle* data, const FSSpec* file,
                  const ICMProgressProcRecord* progress) {
  OwnedInstance importer;
  OwnedHandle picture;
  OSErr error = GetGraphicsImporterForFile(file, importer.out());
  if (error == noErr) error = recordImage(importer, &picture);
  if (error != noErr) return error;
  return makeThumbnail(reinterpret_cast<PicHandle>(static_cast<Handle>(picture)), type, data, progress);
}

OSErr makeOfMovie(Word, OSType* type, Handle* data, const FSSpec* file,
                  const ICMProgressProcRecord* progress) {
  OwnedHandle reference;
  OSType referenceType = 0;
  OSErr error = KMNewDataReferenceFromFSSpec(file, 0, reference.out(), &referenceType);
  Movie movie = nullptr;
  if (error == noErr) error = NewMovieFromDataRef(&movie, 0, nullptr, reference, referenceType);
  if (error != noErr) return error;
  const OwnedHandle poster(reinterpret_cast<Handle>(GetMoviePosterPict(movie)));
  // Asked before DisposeMovie(), as that is a movie call too and could replace the error.
  if (!poster) error = GetMoviesError();
  DisposeMovie(movie);
  // A missing poster must not pass for success, because type and data are not set. Without a known
  // reason it counts as lack of memory.
  if (!poster) return error == noErr ? OSErr{memFullErr} : error;
  return makeThumbnail(reinterpret_cast<PicHandle>(static_cast<Handle>(poster)), type, data, progress);
}

constexpr ComponentOperation ofImages[] = {{PreviewMakePreviewSelector, receiveCall<makeOfImage>}};
constexpr ComponentOperation ofMovies[] = {{PreviewMakePreviewSelector, receiveCall<makeOfMovie>}};

// Both have the type 'pmak' and answer the same selector. The subtype tells them apart: 'kmif'
// leads to makeOfImage, 'MooV' to makeOfMovie.
const ComponentRegistration registrations[] = {
    {{'pmak', 'kmif', 'vlmr', componentIsThreadSafe}, 1, "Image Previews", ofImages, {}},
    {{'pmak', 'MooV', 'vlmr', componentIsThreadSafe}, 1, "Movie Previews", ofMovies, {}},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
