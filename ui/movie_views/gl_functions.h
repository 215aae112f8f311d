// Optional functions of the host, looked up once.
#pragma once

#include "host/opengl.h"
#include "host/views.h"

// What is missing is NULL.
const VGLFunctions& windowedGL();
const PVLFunctions& plainGL();

// How many pixels of the screen a unit of the window has.
float scaleFactor();
