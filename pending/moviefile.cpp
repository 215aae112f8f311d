/*
 * Both matte conversions succeed with null outputs and leave their inputs alone, so a caller has
 * to take null as having no matte.
 */
#include "host/memory.h"
#include "kinemo/errors.h"
#include "movie/records.h"
#include "moviefile/atoms/mattes.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/movie_status.h"
#include "moviefile/opening.h"

OSErr DeCompressMatte_priv(PixMapHandle* matte, ImageDescriptionHandle, Handle) {
  *matte = nullptr;
  return 0;
}
OSErr CompressMatte_priv(PixMapHandle, ImageDescriptionHandle* description, Handle* data) {
  *description = nullptr;
  *data = nullptr;
  return 0;
}
