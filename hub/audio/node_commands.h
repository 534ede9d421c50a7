// What the host asks of single nodes, as packets.
#pragma once
#include "hub/audio/service.h"

IoStatus take_node_command(Bytes packet, Writer& out);
