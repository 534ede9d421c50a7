// Several loaded programs as one, in memory that the host lends us for it. The new program's record is the first thing
// there. For firmware that runs programs of its own accord; no command of the host links any.
#pragma once
#include <memory>
#include <span>

#include "neural/engine/programs/program.h"
#include "neural/framework/memory/lent_memory.h"

std::unique_ptr<const LentMemory> linkPrograms(std::span<const CQtxProgram* const> programs,
                                               CSharedMemory& host);
