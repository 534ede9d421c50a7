// The system management controller's memory for what the display finds out about its panel.
#pragma once
#include "display/pipeline/panel/colour_accuracy.h"

IoStatus save_colour_accuracy(const GXV::ColourAccuracyMemory& memory);  // waits for the controller
