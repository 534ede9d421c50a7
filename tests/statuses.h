// Part of every test, so that a failed comparison shows the names of statuses.
#pragma once
#include <iosfwd>

#include "common/io_status.h"
#include "kernel/status.h"

void PrintTo(IoStatus status, std::ostream* output);
void PrintTo(KSQ_status status, std::ostream* output);
