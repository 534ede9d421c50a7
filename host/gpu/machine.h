// The GPU firmware on its chip, with the GPU, and a host that gives it its initialisation data and its work.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/gpu/driver.h"
#include "host/gpu/recovery.h"
#include "host/machine.h"
#include "soc/gpu/power_controller.h"

namespace host {

class GpuMachine : public Machine {
  bool has_list_ = false;  // the firmware; later memory reaches it through a ring

 public:
  explicit GpuMachine(std::string_view image = "gpufw", const MachineOptions& options = {});
  ~GpuMachine() override;

  // Memory that the firmware has from its start on, or from now on, and where it finds it.
  struct Shared : Buffer {
    u64 firmware_address;
  };
  Shared share(u64 size, bool cacheable = false);
  u64 next_address;                    // where the firmware finds the next one
  void give(const GpuMemory& memory);  // the same by hand; it can also be taken back

  Buffer init_data, memory_list;  // may be changed until the host sends them
  Shared shared_table, state_area, map_requests;
  bool gives_cacheable = false;  // what the pool gets from now on
  SharedPool pool;
  const Placed<GpuConfiguration> configuration;  // as above

  // The GPU is off at first and between pieces of work, and its performance follows its load. To be said before the
  // firmware starts; otherwise the GPU is always on.
  void control_power();

  soc::Gpu gpu;
  soc::GpuPowerController power_controller;
  std::map<GpuWindowIndex, soc::Storage>
      neighbours;  // blocks around the GPU, as far as the firmware uses them
  GpuDriver driver;
  GpuRecoveries recoveries;

  bool wait_for(const GpuStamp& stamp) {  // false: in vain, for a second
    return session.run_until([&] { return stamp.is_reached(); });
  }

  u32 started() const {  // what the firmware says, or kNothingSaid
    return state_area.at<GpuStateArea>().has_started;
  }
  static constexpr u32 kNothingSaid = 0xFFFF'FFFF;

 private:
  void describe_hardware();
  void send_init_data();
};

}  // namespace host
