// Stores measurements of the panel's colour accuracy in the system management controller.
#pragma once
#include "display/pipeline/panel/colour_accuracy.h"

// Finds the controller's service as soon as it is registered. Must be called once, before the first record is saved.
void register_management_controller_callback();

// May block until the controller responds.
IoStatus save_colour_accuracy_record(const GXV::ColourAccuracyRecord& memory);
