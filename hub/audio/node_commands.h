// Commands of the host to single nodes, in packets.
#pragma once
#include "hub/audio/service.h"

IoStatus take_node_command(Bytes packet, Writer& out);
