// The vertex data master, with two instances. While it runs, vertex work takes pages from its parameter buffer, and
// pauses when none are left. A stop during such a pause takes effect when the work continues. Stopped work leaves its
// state in registers, from which the GPU can resume it.
#pragma once
#include <memory>

#include "soc/gpu/banked_registers.h"
#include "soc/gpu/delayed_start.h"
#include "soc/gpu/job.h"

namespace soc {

class GpuVertexMaster {
 public:
  explicit GpuVertexMaster(Gpu& gpu);

  void on_register_written(u64 offset, u64 value);
  void reset();
  u32 context(u32 instance) { return static_cast<u32>(bank_.get(instance, kContextRegister)); }
  bool uses_buffer(u32 slot) const;

 private:
  static constexpr u64 kContextRegister = 0x10208;

  struct Instance {
    Instance(GpuVertexMaster& vertex, u32 number);

    GpuDelayedStart begin;
    Alarm page;
    GpuJob job;
    // kRestored: the next kick resumes stopped work. kStopping: the work stops when its pause ends.
    enum State { kIdle, kRestored, kRunning, kStopping } state = kIdle;
    bool has_begun() const { return state == kRunning || state == kStopping; }
    u64 identifier = 0;
    Time begun = 0, remaining = 0;
    u32 remaining_pages = 0, allocated_pages = 0, slot = 0;
  };

  void kick(Instance& it);
  void begin(u32 number);
  void run(Instance& it);
  void allocate_next_page(u32 number);
  void resume(u32 number);
  void end(u32 number, bool is_stopped);

  Gpu& gpu_;
  GpuBankedRegisters bank_;
  std::unique_ptr<Instance> instances_[2];
};

}  // namespace soc
