#pragma once

#include <kinemo/image_descriptions.h>

#include "decoder.h"

// Opens the decoder of a film with the settings in its description.
OSErr openVideo(Decoder* decoder, ImageDescriptionHandle description, void (*prepare)(AVCodecContext*, void*),
                void* refCon);
