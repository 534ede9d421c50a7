#pragma once
#include "host/display/machine.h"

void show_panel();  // shows the panel's power-up, brightness changes and power-down
