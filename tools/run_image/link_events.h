// What the services of the panel's link remember: who did what, when, and what came of it.
#pragma once
#include "host/display/machine.h"

void show_link_events(host::DisplayMachine& machine);
