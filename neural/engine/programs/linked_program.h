// Several loaded programs linked into one, in memory that the host lends for it. The new program's record is at the
// start of that memory. This is for firmware that runs programs by itself; no command of the host links programs.
#pragma once
#include <memory>
#include <span>

#include "neural/engine/programs/program.h"
#include "neural/framework/memory/host_allocations.h"

std::unique_ptr<const HostAllocation> linkPrograms(std::span<const CQtxProgram* const> programs,
                                                   CSharedMemory& host);
