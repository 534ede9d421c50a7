// The interpreter of the streams in which work says how it is to be run. It never waits: a command that has to wait
// leaves the instance, and runs again when the GPU has raised its interrupt.
#pragma once
#include "gpu/memory/init_data.h"
#include "gpu/protocol/streams.h"
#include "gpu/work/data_master.h"

extern u32 kpqIrqPending;  // interrupts of the GPU that no command has taken yet

// Interrupt thread. The stream of an instance's entry runs from where it was until it waits for the GPU, or is done there.
void run_stream(DataMaster& master, u32 instance);
void resume_streams(DataMaster& master);  // those that the GPU has answered

// A piece of work while its commands run. The host builds streams for the firmware: one that leads out of its memory
// stops the image.
struct Stream {
  DataMaster& data_master;
  u32 instance;
  Entry& entry;

  GpuStreamWord word() const { return {command<u32>()}; }
  template <typename Command>
  Command command(u32 offset = 0) const {  // a copy
    const u64 start = u64{entry.cursor} + offset;
    if (start + sizeof(Command) > entry.stream_size) [[unlikely]]
      refuse(entry.stream + start);
    Command copy;
    __builtin_memcpy(&copy, reinterpret_cast<const u8*>(entry.stream + start), sizeof copy);
    return copy;
  }
  // What the host's addresses in commands lead to.
  template <typename Record>
  Record* record(GpuPointer<Record> pointer, u64 count = 1) const {
    Record* const found = host_record(pointer, count);
    if (!found) [[unlikely]]
      refuse(pointer.address);
    return found;
  }

  enum Next { kGoesOn, kLeaves };
  Next go_on(s64 bytes = sizeof(GpuStreamWord)) {
    entry.cursor += static_cast<u32>(bytes);
    return kGoesOn;
  }
  // For commands that end work: it is done, and its stamp is written when it retires; or the GPU has stopped it, and its
  // stream goes on so far from here when it has another turn.
  void finish(GpuPointer<u32> stamp_word, u32 stamp);
  Next stop(s32 resume);
  Next begin_later(s32 resume);    // it has done nothing
  Next wait_here(u32 interrupts);  // the command runs again after one of these

  [[noreturn]] static void refuse(u64 address);
};

// All commands of the language. Whoever defines one makes it known; until then its type stops the image.
#define COMMAND [[gnu::weak]] Stream::Next
COMMAND wait_event(Stream& stream);
COMMAND post_event(Stream& stream);
COMMAND write_register(Stream& stream);
COMMAND read_register(Stream& stream);
COMMAND poll_register(Stream& stream);
COMMAND write_memory(Stream& stream);
COMMAND read_memory(Stream& stream);
COMMAND set_condition(Stream& stream);
COMMAND calculate(Stream& stream);
COMMAND add_immediate(Stream& stream);
COMMAND retire(Stream& stream);
COMMAND take_times(Stream& stream);
COMMAND trace(Stream& stream);
COMMAND bind_buffer(Stream& stream);
COMMAND branch(Stream& stream);
COMMAND count_performance(Stream& stream);
COMMAND render_part(Stream& stream);
COMMAND copy_registers(Stream& stream);
COMMAND start_vertex(Stream& stream);
COMMAND end_vertex(Stream& stream);
COMMAND start_pixel(Stream& stream);
COMMAND end_pixel(Stream& stream);
COMMAND start_plain_pixel(Stream& stream);
COMMAND end_plain_pixel(Stream& stream);
COMMAND start_compute(Stream& stream);
COMMAND end_compute(Stream& stream);
#undef COMMAND
