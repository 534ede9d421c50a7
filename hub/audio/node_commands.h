// Executes a packet from the host with a command to a single node.
#pragma once
#include "hub/audio/service.h"

IoStatus handle_node_command(Bytes packet, Writer& out);
