// The host can send back a frame that it has received earlier, and the algorithms process it like a new one. Each
// generation supports its own frames.
#pragma once
#include <span>

#include "common/io_status.h"

IoStatus optical_replay(std::span<const u8> container);  // only accepted while the host tests an algorithm
void optical_run_replay();
