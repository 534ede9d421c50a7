#pragma once
#include "host/display/machine.h"

void show_colours(host::DisplayMachine& machine);  // what the host's settings make of them
