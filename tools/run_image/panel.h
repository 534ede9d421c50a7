#pragma once
#include "host/display/machine.h"

void show_panel(host::DisplayMachine& machine);  // from its supplies to its brightness, and back
