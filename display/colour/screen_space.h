// The colour space of the display's picture, and the conversions of linear light between it and sRGB.
#pragma once
#include "display/colour/matrix.h"

enum ScreenColourSpace : u32 { kUnknownSpace = 0, kHeadlessSpace = 1, kDisplayP3Space = 2 };

// An unknown colour space is treated as sRGB.
void ISS_to_sRGB(ScreenColourSpace space, ColourMatrix& matrix);
void sRGB_to_ideal(ScreenColourSpace space, ColourMatrix& matrix);
