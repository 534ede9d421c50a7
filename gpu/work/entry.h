// A piece of work in the firmware: its state, and pointers to the host's command, which stays in the host's memory.
#pragma once
#include "gpu/protocol/commands.h"
#include "kernel/assert.h"

struct Entry {
  enum State : u8 {
    kCreated,
    kAccepted,
    kDispatched,  // running on an instance of its data master
    kStopped,     // stopped before its end, for more urgent work
    kFinished,    // has ended, but its stamp has to wait for those of earlier entries
    kRetired,
  };

  State state;
  u8 channel;
  u16 barriers;  // number of barrier commands before this entry
  u8 kind;       // see GpuCommandKind
  // 0 if the entry is not for a partial render. Otherwise, 1 + the channel of the vertex work that needs the partial
  // render; `stamp` is then the stamp of that vertex work.
  u8 partial_render;
  bool is_being_stopped : 1;
  // The entry is not accepted, and does not count as work in flight, until its barriers are passed.
  bool waits_unaccepted : 1;
  bool has_stop_time : 1;  // the time of the last request to stop the work was stored in stop_time()
  u8 allowed_instances_mask;
  u32 command_index;  // index in the context's command ring
  u32 stamp;          // written to stamp_word when this entry and all earlier ones have ended
  u32* stamp_word;
  u32* command;  // the host's command, whose type depends on `kind`
  // Address of the last GpuGrowParameterBufferCommand or GpuRebuildParameterBufferCommand before this work, or 0
  u64 attachment;
  u64 stream;
  u32 stream_size;
  u32 cursor;  // offset at which the stream continues
  u64 started;

  const GpuWorkFieldOffsets& layout() const { return kGpuWorkFieldOffsets[kind]; }
  bool is_stamp_command() const { return kind == kStampCommand; }

  // Returns a field of the host's command. `offset` comes from the kind's layout.
  template <typename T>
  T& at(u32 offset) const {
    return *reinterpret_cast<T*>(reinterpret_cast<u8*>(command) + offset);
  }
  // The time of the request to stop the work. After the stop: how long the GPU took to stop it.
  u64& stop_time() const { return at<u64>(layout().stop_requested); }
  GpuCompletion completion() const { return at<GpuCompletion>(layout().completion); }

  template <typename Work>
  Work& work() const {
    return *reinterpret_cast<Work*>(command);
  }
};
static_assert(sizeof(void*) != 8 || sizeof(Entry) == 64);  // the firmware has up to 16,384 entries
