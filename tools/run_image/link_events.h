// Shows the events that the services of the panel's link have recorded, with their cause, time and result.
#pragma once
#include "host/display/machine.h"

void show_link_events(host::DisplayMachine& machine);
