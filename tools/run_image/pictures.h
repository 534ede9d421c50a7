#pragma once
#include "host/display/machine.h"

void show_pictures(host::DisplayMachine& machine);  // as the panel has them
