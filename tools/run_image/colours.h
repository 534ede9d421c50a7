#pragma once
#include "host/display/machine.h"

void show_colours(host::DisplayMachine& machine);  // shows the effect of the host's colour settings
