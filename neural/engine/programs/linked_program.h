// Several loaded programs as one, in memory that the host lends us for it. The new program's record is the first thing
// there.
#pragma once
#include <memory>
#include <span>

#include "neural/engine/programs/program.h"
#include "neural/framework/memory/lent_memory.h"

std::unique_ptr<const LentMemory> linkPrograms(std::span<const CQtxProgram* const> programs,
                                               CSharedMemory& host);
