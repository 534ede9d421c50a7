// Part of every test of the PC's side, so that a failed comparison shows the names of statuses.
#pragma once
#include <iosfwd>

#include "common/io_status.h"

void PrintTo(IoStatus status, std::ostream* output);
