// Descriptions of images, made and read.
#pragma once

#include "host/grevel/pixels.h"
#include "kinemo/image_descriptions.h"

// A new description of the pixels; NULL after an error.
OSErr MakeImageDescriptionForPixMap(PixMapHandle map, ImageDescriptionHandle* description);
// A new copy of the image's colour table.
OSErr GetImageDescriptionCTable(ImageDescriptionHandle description, CTabHandle* colors);
