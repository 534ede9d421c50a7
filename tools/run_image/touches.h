// Shows how a sensing image reports fingers on the glass.
#pragma once
#include "host/sense/machine.h"

void show_touches(host::SensingMachine& machine);
