// What ran on the core, from the trace that the image keeps of its threads, interrupts and sleep, as a file for Perfetto.
#pragma once
#include <filesystem>

#include "host/machine.h"

void write_thread_trace(const std::filesystem::path& file,
                        host::Machine& machine);  // nothing if there is no trace
