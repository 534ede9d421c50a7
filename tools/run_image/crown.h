// The crown is turned there and back, and felt.
#pragma once
#include "host/sense/machine.h"

void show_crown(host::SensingMachine& machine);
