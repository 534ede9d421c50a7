// Commands that nearly all services of a link have. They have the lowest numbers, and the service's own commands
// follow.
#pragma once
#include "display/av/host/ep_client.h"

std::span<const AVCommand, PYXAVEPClient::kCommonCommandCount> common_commands();
