// Prints the names of statuses in failed comparisons. Linked into every test.
#pragma once
#include <iosfwd>

#include "common/io_status.h"
#include "kernel/status.h"

void PrintTo(IoStatus status, std::ostream* output);
void PrintTo(KSQ_status status, std::ostream* output);
