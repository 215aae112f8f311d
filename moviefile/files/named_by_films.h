// Which files stored films have named to programs. A program that asks a film where its data is, and gives that to another
// track or film, has not chosen the file itself: see kinemo/own_plug_ins/named_files.h.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

// A program gets this data reference of the media, or the data handler, which tells it too.
void noteWhoNamed(Media media, std::int16_t index);
// A program has given the media this one.
void nameByProgram(ComponentInstance media, std::int16_t index);
