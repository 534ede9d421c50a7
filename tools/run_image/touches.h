// A finger on the glass of a sensing image, and what the host hears of it.
#pragma once
#include "host/sense/machine.h"

void show_touches(host::SensingMachine& machine);
