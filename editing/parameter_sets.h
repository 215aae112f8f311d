// What decoders of H.264, H.265 and MPEG-4's own pictures must know before a frame. Films have it beside their samples, once
// for each encoder. Programs that decode past the end of a clip know only that of another clip then, and show noise: so where
// encoders differ, it lies in front of every frame too.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

// Parameter sets as they lie in a sample; empty for other codecs.
std::string parameterSetsOf(ImageDescriptionHandle description);

// Whether decoders that find the parameter sets in the frames need not know which of the two descriptions a frame has.
bool differInEncoderOnly(ImageDescriptionHandle one, ImageDescriptionHandle other);

// H.264 and H.265 have two names each, which only say whether frames may have parameter sets.
inline OSType usualNameOf(OSType codec) {
  return codec == 'avc3' ? 'avc1' : codec == 'hev1' ? 'hvc1' : codec;
}

// A description says so when every frame has its own. It tells those of the first encoder only, and looks else like that of
// a clip whose frames have none: some players show nothing of clips that have another name than the first one of their track.
void sayThatFramesHaveSets(ImageDescriptionHandle description);
bool framesHaveSets(ImageDescriptionHandle description);

// Whether one description tells what is needed for all of a media's frames, or they have it themselves.
bool hasOneEncoder(Media media);

// Settings of MPEG-4's own pictures can say that these come in the order in which they are shown. Where clips differ in that,
// decoders that read it between them lose a picture, or show one twice: then none may say it.
bool hasOneOrder(Media media);
std::string withoutOrder(std::string settings);

// A key frame of H.265 as it has to be behind a cut, where decoders must forget what came before. Empty where it lets them
// do so already, and for other codecs.
std::string asFirstBehindCut(std::string frame, ImageDescriptionHandle description);

// Behind how many bytes of a frame they belong: a mark of its beginning stays the first. Needs the first bytes only.
inline constexpr std::size_t frameHeadSize = 8;
std::uint32_t placeForParameterSets(std::string_view frameHead, ImageDescriptionHandle description);
