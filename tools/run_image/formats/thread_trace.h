// What ran on the core, from the trace that the image keeps of its threads, interrupts and sleep, as a file for Perfetto.
#pragma once
#include <filesystem>

#include "host/machine.h"
#include "host/pulvo.h"

std::vector<host::TraceRecord> read_thread_trace(host::Machine& machine);  // none if the image keeps no trace

// Nothing if there are no records. The crash log names the threads.
void write_thread_trace(const std::filesystem::path& file, std::span<const host::TraceRecord> records,
                        const std::optional<host::CrashLog>& log);
