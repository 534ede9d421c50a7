// The interpreter of the streams in which work says how it is to be run. It never waits: a command that has to wait
// leaves the instance, and runs again when the GPU has raised its interrupt.
#pragma once
#include "gpu/data_masters/data_master.h"
#include "gpu/protocol/streams.h"

extern u32 kpqIrqPending;  // interrupts of the GPU that no command has taken yet

// Runs whatever can run: on the interrupt thread.
void kpqCompletionPass();

// A piece of work while its commands run.
struct Stream {
  DataMaster& data_master;
  u32 instance;
  GpuEntry& entry;

  GpuStreamWord word() const { return {*reinterpret_cast<const u32*>(entry.cursor)}; }
  template <typename Command>
  const Command& command() const {
    return *reinterpret_cast<const Command*>(entry.cursor);
  }
  template <typename T>
  T immediate(u32 offset = 4) const {
    T value;
    __builtin_memcpy(&value, reinterpret_cast<const u8*>(entry.cursor) + offset, sizeof value);
    return value;
  }

  enum Next { kGoesOn, kLeaves };
  Next go_on(s64 bytes) {
    entry.cursor += bytes;
    return kGoesOn;
  }
};

// A file that knows commands offers them here; interpreter.cpp lists them by their type.
using StreamCommand = Stream::Next (*)(Stream&);
Stream::Next wait_event(Stream& stream);
Stream::Next write_register(Stream& stream);
Stream::Next write_memory(Stream& stream);
Stream::Next trace(Stream& stream);
Stream::Next retire(Stream& stream);
Stream::Next start_compute(Stream& stream);
Stream::Next end_compute(Stream& stream);
