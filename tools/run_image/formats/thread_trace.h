// Reads the image's trace of threads, interrupts and sleep, and writes it as a file for Perfetto.
#pragma once
#include <filesystem>

#include "host/machine.h"
#include "host/pulvo.h"

std::vector<host::TraceRecord> read_thread_trace(host::Machine& machine);  // empty if the image has no trace

// Writes nothing if there are no records. If there is a crash log, the threads' names are taken from it.
void write_thread_trace(const std::filesystem::path& file, std::span<const host::TraceRecord> records,
                        const std::optional<host::CrashLog>& log);
