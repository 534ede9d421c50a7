// A day in less than two minutes: what the wearer does, and what the watch makes of it.
#pragma once
#include "host/hub/machine.h"

void show_day(host::HubMachine& machine);
void show_fall(host::HubMachine& machine);
