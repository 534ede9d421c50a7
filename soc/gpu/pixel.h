// The pixel data master, with three instances. When pixel work ends, it returns the pages that the corresponding vertex
// work has taken. The firmware can also return these pages without running the pixel work.
#pragma once
#include <memory>

#include "soc/gpu/banked_registers.h"
#include "soc/gpu/delayed_start.h"
#include "soc/gpu/job.h"

namespace soc {

class GpuPixelMaster {
 public:
  explicit GpuPixelMaster(Gpu& gpu);

  void on_register_written(u64 offset, u64 value);
  void reset();
  u32 context(u32 instance) { return static_cast<u32>(bank_.get(instance, kContextRegister)); }

 private:
  static constexpr u64 kContextRegister = 0x10210;

  struct Instance {
    Instance(GpuPixelMaster& pixel, u32 number);

    GpuDelayedStart begin;
    Alarm retry;  // retries to return the pages
    GpuJob job;
    u64 identifier = 0;
    Time duration = 0;
    u32 slot = 0, pages = 0;
  };

  u32 selected_slot() const;
  u32 take_page_count();
  void kick(Instance& it);
  // Returns the pages once the firmware has released the buffer, then ends the work.
  void return_pages(u32 number);
  void end(u32 number, bool is_stopped);

  Gpu& gpu_;
  GpuBankedRegisters bank_;
  std::unique_ptr<Instance> instances_[3];
};

}  // namespace soc
