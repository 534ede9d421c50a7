// Show what the host receives from the watch's microphone and how loud it is, and the taps that the wearer feels.
#pragma once
#include "host/hub/machine.h"

void play_and_show_sounds(host::HubMachine& machine);
void show_haptic_taps(host::HubMachine& machine);
