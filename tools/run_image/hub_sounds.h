// What the host hears through the watch's microphone and how loud it is, and what the wearer feels.
#pragma once
#include "host/hub/machine.h"

void show_sounds(host::HubMachine& machine);
void show_taps(host::HubMachine& machine);
