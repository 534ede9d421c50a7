#pragma once
#include "host/display/machine.h"

void show_pictures(host::DisplayMachine& machine);  // shows the pictures on the panel
