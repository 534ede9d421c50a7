// A piece of work on its way through the firmware: what the firmware knows of a host's command. The command itself stays
// in the host's memory.
#pragma once
#include "gpu/protocol/commands.h"
#include "kernel/assert.h"

struct Entry {
  enum State : u8 {
    kMade,
    kAccepted,
    kDispatched,  // on an instance of its data master
    kStopped,     // on its way, for more urgent work
    kFinished,    // its stamp waits for one before it
    kRetired,
  };

  State state;
  u8 channel;
  u16 barriers;       // before it
  u8 kind;            // a GpuCommandKind
  u8 partial_render;  // 0, or 1 + the channel of the vertex work that wants one; then `stamp` is that work's
  bool is_being_stopped : 1;
  bool waits_unaccepted : 1;  // for its barriers, so that it does not count as work in flight meanwhile
  u8 allowed_instances;
  u32 command_index;  // in the context's ring
  u32 stamp;          // and where it is written, when its turn has come
  u32* stamp_word;
  u32* command;    // of its kind
  u64 attachment;  // the last command before it that changes its buffer
  u64 stream;
  u32 stream_size;
  u32 cursor;  // how far the stream has run
  u64 started;

  const GpuWorkLayout& layout() const { return kGpuWorkLayouts[kind]; }
  bool is_stamp_only() const { return kind == kStampOnly; }

  // What stands in the command, at the place that the layout gives.
  template <typename T>
  T& at(u32 offset) const {
    return *reinterpret_cast<T*>(reinterpret_cast<u8*>(command) + offset);
  }
  // When the GPU was asked to stop it; then how long that took.
  u64& stop_time() const { return at<u64>(layout().stop_requested); }
  GpuCompletion completion() const { return at<GpuCompletion>(layout().completion); }

  template <typename Work>
  Work& work() const {
    return *reinterpret_cast<Work*>(command);
  }
};
static_assert(sizeof(void*) != 8 || sizeof(Entry) == 64);  // there can be 16,384 of them
