// The colours that the display's picture is made of, and the way from there to sRGB and back. It is a way of linear light.
#pragma once
#include "display/colour/matrix.h"

enum ScreenSpace : u32 { kUnknownSpace = 0, kHeadlessSpace = 1, kDisplayP3Space = 2 };

// An unknown space counts as sRGB.
void ISS_to_sRGB(ScreenSpace space, ColourMatrix& matrix);
void sRGB_to_ideal(ScreenSpace space, ColourMatrix& matrix);
