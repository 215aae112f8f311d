// Descriptions of images, inside the library.
#pragma once

#include "kinemo/image_descriptions.h"
