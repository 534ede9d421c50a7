// The interpreter of command streams, which describe how to run a piece of work. It never blocks: if a command has to
// wait for the GPU, the interpreter returns, and runs the command again after the GPU's interrupt.
#pragma once
#include "gpu/memory/init_data.h"
#include "gpu/protocol/streams.h"
#include "gpu/work/data_master.h"

extern u32 kpqIrqPending;  // interrupts of the GPU that no command has handled yet

// Called on the interrupt thread. Runs the commands of the instance's work from where its stream has stopped. Returns
// when a command has to wait for the GPU, or when the work is done or stopped and no longer occupies the instance.
void run_stream(DataMaster& master, u32 instance);
void resume_streams(DataMaster& master);  // continues the streams whose interrupts have occurred

// A piece of work while its commands run. Streams come from the host's driver; if one refers to memory outside the
// host's, the image stops.
struct Stream {
  DataMaster& data_master;
  u32 instance;
  Entry& entry;

  GpuStreamWord word() const { return {command<u32>()}; }
  template <typename Command>
  Command command(u32 offset = 0) const {  // returns a copy
    const u64 start = u64{entry.cursor} + offset;
    if (start + sizeof(Command) > entry.stream_size) [[unlikely]]
      abort_invalid_address(entry.stream + start);
    Command copy;
    __builtin_memcpy(&copy, reinterpret_cast<const u8*>(entry.stream + start), sizeof copy);
    return copy;
  }
  // Returns the record at an address that a command contains.
  template <typename Record>
  Record* record(GpuPointer<Record> pointer, u64 count = 1) const {
    Record* const found = host_record(pointer, count);
    if (!found) [[unlikely]]
      abort_invalid_address(pointer.address);
    return found;
  }

  enum Action { kContinue, kReturn };
  Action advance(s64 bytes = sizeof(GpuStreamWord)) {
    entry.cursor += static_cast<u32>(bytes);
    return kContinue;
  }
  // For commands at the end of the GPU's work. finish(): the work is done, and its stamp is written when the work
  // retires. stop(): the GPU has stopped the work early; the stream continues later, `resume` bytes from this command.
  void finish(GpuPointer<u32> stamp_word, u32 stamp);
  Action stop(s32 resume);
  Action defer_start(s32 resume);                  // like stop(), for work that has not begun
  Action repeat_after_interrupts(u32 interrupts);  // runs the command again after one of these interrupts

  [[noreturn]] static void abort_invalid_address(u64 address);
};

// All stream commands. A command without a definition stops the image.
#define STREAM_COMMAND [[gnu::weak]] Stream::Action
STREAM_COMMAND wait_event(Stream& stream);
STREAM_COMMAND post_event(Stream& stream);
STREAM_COMMAND write_register(Stream& stream);
STREAM_COMMAND read_register(Stream& stream);
STREAM_COMMAND poll_register(Stream& stream);
STREAM_COMMAND write_memory(Stream& stream);
STREAM_COMMAND read_memory(Stream& stream);
STREAM_COMMAND set_skip_condition(Stream& stream);
STREAM_COMMAND execute_alu_operation(Stream& stream);
STREAM_COMMAND add_immediate(Stream& stream);
STREAM_COMMAND retire_work(Stream& stream);
STREAM_COMMAND record_work_times(Stream& stream);
STREAM_COMMAND trace(Stream& stream);
STREAM_COMMAND bind_parameter_buffer(Stream& stream);
STREAM_COMMAND branch(Stream& stream);
STREAM_COMMAND handle_performance_counters(Stream& stream);
STREAM_COMMAND start_or_end_partial_render(Stream& stream);
STREAM_COMMAND copy_registers(Stream& stream);
STREAM_COMMAND start_vertex_work(Stream& stream);
STREAM_COMMAND end_vertex_work(Stream& stream);
STREAM_COMMAND start_pixel_work(Stream& stream);
STREAM_COMMAND end_pixel_work(Stream& stream);
STREAM_COMMAND start_standalone_pixel_work(Stream& stream);
STREAM_COMMAND end_standalone_pixel_work(Stream& stream);
STREAM_COMMAND start_compute_work(Stream& stream);
STREAM_COMMAND end_compute_work(Stream& stream);
#undef STREAM_COMMAND
