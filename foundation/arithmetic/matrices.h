// Matrices inside the library; kinemo/matrices.h has the rest.
#pragma once

#include "kinemo/matrices.h"

// The product of two affine matrices of nine doubles, row by row.
void DSubAffineTransform3x3(const double a[9], const double b[9], double out[9]);
