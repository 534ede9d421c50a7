// The GPU firmware on its chip with the GPU, and a host that provides initialisation data and work.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/gpu/driver.h"
#include "host/gpu/recovery.h"
#include "host/machine.h"
#include "soc/gpu/power_controller.h"

namespace host {

class GpuMachine : public Machine {
  bool has_list_ = false;  // whether `memory_list` was sent; later memory is announced through a ring

 public:
  explicit GpuMachine(std::string_view image = "gpufw", const MachineOptions& options = {});
  ~GpuMachine() override;

  // Memory that the host shares with the firmware, and the memory's address as the firmware sees it.
  struct SharedBuffer : Buffer {
    u64 firmware_address;
  };
  SharedBuffer allocate_shared_buffer(u64 size, bool cacheable = false);
  u64 next_address;  // firmware address for the next allocate_shared_buffer()
  void send_memory_description(const GpuMemoryMapping& memory);  // also sends a record that takes memory back

  Buffer init_data, memory_list;  // may be changed until the host sends them
  SharedBuffer shared_table, state_area, map_requests;
  bool shares_cacheable_memory = false;  // whether the pool gets cacheable memory from now on
  SharedMemoryPool pool;
  const SharedRecord<GpuConfiguration> configuration;  // may be changed until the host sends `init_data`

  // Lets the firmware control the GPU's power and performance: the GPU is off at first and between work items, and its
  // speed follows its load. Call this before the firmware starts; otherwise the GPU is always on, and work that hangs
  // is not detected.
  void enable_power_control();

  soc::Gpu gpu;
  soc::GpuPowerController power_controller;
  std::map<GpuRegisterWindowIndex, soc::RegisterStorage>
      neighbours;  // the blocks around the GPU that the firmware uses
  GpuDriver driver;
  GpuRecoveryHandler recoveries;

  bool wait_for(const GpuStamp& stamp) {  // returns false if the stamp is not reached within a second
    return session.run_until([&] { return stamp.is_reached(); });
  }

  u32 started() const {  // the status that the firmware has written, or kNoStatus
    return state_area.at<GpuStateArea>().has_started;
  }
  static constexpr u32 kNoStatus = 0xFFFF'FFFF;

 private:
  void map_hardware();
  void send_init_data();
};

}  // namespace host
