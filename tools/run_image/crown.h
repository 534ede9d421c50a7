// Turns the crown back and forth, and shows the reports and the haptic detents.
#pragma once
#include "host/sense/machine.h"

void show_crown(host::SensingMachine& machine);
