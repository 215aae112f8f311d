/*
 * Renders video either whole or cut to its clean aperture, and passes the dimensions found in
 * sample descriptions on to the track. A property call sets showsCleanAperture on the handler,
 * which renderAperture reads for each picture. Cutting comes after the normal rendering: the
 * aperture is read from the sample's own description, rounded to whole pixels and copied out. The
 * property and the two dimension calls are reached through the table of operations at the end.
 */
#include "apertures.h"

#include <algorithm>
#include <cstring>

#include "handler.h"
#include "host/grevel/errors.h"
#include "host/grevel/port_state.h"
#include "host/memory.h"
#include "kinemo/apertures.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/image_properties.h"
#include "kinemo/media_samples.h"
#include "kinemo/pixel_copies.h"
#include "kinemo/track_properties.h"

namespace {

// The movie tells the handler of the mode, so a track without dimensions of its own hears 'clas'.
OSErr setVideoProperty(MediaHandler* handler, OSType propertyClass, OSType property, std::uint32_t size,
                       const void* value) {
  OSType mode = 0;
  if (propertyClass != 'visu' || property != 'apmd') return noSuchProperty;
  if (size != sizeof mode || !value) return paramErr;
  std::memcpy(&mode, value, sizeof mode);
  // Every mode but the clean one switches the cutting off.
  handler->showsCleanAperture = mode == cleanAperture;
  handler->display.renderAgain();
  return noErr;
}

OSErr takeDimensions(MediaHandler* handler, ImageDescriptionHandle description) {
  if (!description || !handler->display.track) return paramErr;
  OSErr error = noErr;
  // The first failure skips all further steps, but dimensions that were already set on the track
  // stay there.
  for (const OSType dimensions :
       {cleanApertureDimensions, productionApertureDimensions, encodedPixelsDimensions}) {
    FixedPoint size{};
    if (error == noErr)
      error = ICMImageDescriptionGetProperty(description, 'idsc', dimensions, sizeof size, &size, nullptr);
    if (error == noErr)
      error = KMSetTrackProperty(handler->display.track, 'visu', dimensions, sizeof size, &size);
  }
  return error;
}

OSErr generateDimensions(MediaHandler* handler) {
  // Without samples there is no description to read, which counts as success. Otherwise sample 1
  // speaks for the whole media.
  if (handler->samples().count() == 0) return noErr;
  OwnedHandle description;
  const OSErr error = copySampleDescription(handler, 1, description.out());
  return error == noErr
             ? takeDimensions(handler, reinterpret_cast<ImageDescriptionHandle>(Handle{description}))
             : error;
}

// Adding 0x8000, half a pixel in 16.16, before the shift rounds to the nearest pixel: 10.5 is
// 0xA8000, becomes 0xB0000 and gives 11. The limits keep the result inside a picture whose bounds
// begin at 0.
Rect wholePixels(const FixedRect& rect, const Rect& all) {
  const auto rounded = [](Fixed value, std::int16_t most) {
    return static_cast<std::int16_t>(std::clamp((value + 0x8000) >> 16, 0, int{most}));
  };
  return {rounded(rect.top, all.bottom), rounded(rect.left, all.right), rounded(rect.bottom, all.bottom),
          rounded(rect.right, all.right)};
}

OSErr cutTo(const Rect& part, Picture* picture) {
  // The pixels are copied first because the picture is then created anew in the smaller size, and
  // it would otherwise be source and target at once.
  Picture whole;
  OSErr error = whole.copy(*picture);
  if (error == noErr) {
    error = picture->create(static_cast<std::int16_t>(part.right - part.left),
                            static_cast<std::int16_t>(part.bottom - part.top), whole.format());
  }
  if (error != noErr) return error;
  const SavedWorld saved;
  SetGWorld(picture->world(), nullptr);
  const Rect all = picture->bounds();
  // Both rectangles have the same size, so nothing is scaled: columns 8 to 712 fill a picture 704
  // wide.
  CodecCopyBits(*GetPortPixMap(whole.world()), *GetPortPixMap(picture->world()), &part, &all, copyMode,
                nullptr);
  return GVError();
}

constexpr ComponentOperation apertureCalls[] = {
    {KMSetComponentPropertySelector, receiveCall<setVideoProperty>},
    {MediaGenerateApertureModeDimensionsSelector, receiveCall<generateDimensions>},
    {MediaSetTrackApertureModeDimensionsUsingSampleDescriptionSelector, receiveCall<takeDimensions>},
};

}  // namespace

constinit const Operations apertureOperations = apertureCalls;

OSErr renderAperture(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  OSErr error = renderVideo(handler, shown, picture);
  if (error != noErr || !handler->showsCleanAperture) return error;
  OwnedHandle description;
  FixedRect clean{};
  error = copySampleDescription(handler, shown.number, description.out());
  if (error == noErr) {
    error = ICMImageDescriptionGetProperty(reinterpret_cast<ImageDescriptionHandle>(Handle{description}),
                                           'idsc', 'cacr', sizeof clean, &clean, nullptr);
  }
  const Rect all = picture->bounds(), part = wholePixels(clean, all);
  // An aperture that is empty after rounding, or that covers everything, leaves the picture as
  // rendered and spares the copy. When the description can't be read, that error is returned
  // although the whole picture has been rendered.
  return error != noErr || EmptyRect(&part) || EqualRect(&part, &all) ? error : cutTo(part, picture);
}
