// Writes a packet to the log of ranging, 16 bytes a line.
#pragma once
#include "hub/framework/services/command.h"

void dump_packet(Bytes packet);
