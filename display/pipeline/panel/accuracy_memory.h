// Stores the display's measurements of its panel in the system management controller.
#pragma once
#include "display/pipeline/panel/colour_accuracy.h"

IoStatus save_colour_accuracy(const GXV::ColourAccuracyMemory& memory);  // waits for the controller
