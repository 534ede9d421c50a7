// The commands that nearly every service of a link has, before its own ones.
#pragma once
#include "display/av/host/ep_client.h"

std::span<const AVCommand, PYXAVEPClient::kCommonCommands> common_commands();
