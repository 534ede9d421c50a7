#pragma once
#include "host/display/machine.h"

void show_panel();  // from its supplies to its brightness, and back
