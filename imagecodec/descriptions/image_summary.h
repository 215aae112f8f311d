// What an image is, in words for the user.
#pragma once

#include "host/mirel/string.h"
#include "kinemo/image_descriptions.h"

// A new text such as "Photo, 640 x 480, Millions". NULL when memory is short.
MRStringRef createImageSummary(ImageDescriptionHandle description);
