// The host sends back a frame that it has got, and the algorithms take it for a new one. Each generation has its frames.
#pragma once
#include <span>

#include "common/io_status.h"

IoStatus optical_replay(std::span<const u8> container);  // only while the host has an algorithm tested
void optical_run_replay();
