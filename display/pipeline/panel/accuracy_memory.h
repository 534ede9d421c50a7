// Stores measurements of the panel's colour accuracy in the system management controller.
#pragma once
#include "display/pipeline/panel/colour_accuracy.h"

// May block until the controller responds.
IoStatus save_colour_accuracy_record(const GXV::ColourAccuracyRecord& memory);
