// A matte is a pixel map in memory and a compressed picture in a stored movie.
#pragma once

#include "host/grevel/pixels.h"
#include "kinemo/image_descriptions.h"

// The caller owns what it gets. NULL after an error.
[[nodiscard]] OSErr DeCompressMatte_priv(PixMapHandle* matte, ImageDescriptionHandle description,
                                         Handle data);
[[nodiscard]] OSErr CompressMatte_priv(PixMapHandle matte, ImageDescriptionHandle* description, Handle* data);
