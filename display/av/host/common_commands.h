// Commands that nearly all services of a link have. They come before the service's own commands.
#pragma once
#include "display/av/host/ep_client.h"

std::span<const AVCommand, PYXAVEPClient::kCommonCommands> common_commands();
