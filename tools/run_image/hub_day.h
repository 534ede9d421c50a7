// Simulates a day in less than two minutes, and shows what the wearer does and what the watch reports.
#pragma once
#include "host/hub/machine.h"

void show_day(host::HubMachine& machine);
void show_fall(host::HubMachine& machine);
