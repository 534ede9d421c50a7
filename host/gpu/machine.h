// The GPU firmware on its chip, with a host that gives it its initialisation data.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/machine.h"

namespace host {

class GpuMachine : public Machine {
 public:
  explicit GpuMachine(std::string_view image = "gpufw", const MachineOptions& options = {});

  // Memory that the firmware has from its start on, and where it finds it.
  struct Shared : Buffer {
    u64 firmware_address;
  };
  Shared share(u64 size, bool cacheable = false);
  u64 next_address;  // where the firmware finds the next one

  Buffer init_data;  // may be changed until the host sends it
  Shared shared_table, state_area, map_requests;

  u32 started() const {
    return state_area.at<u32>(kGpuStateStarted);
  }  // what the firmware says, or kNothingSaid
  static constexpr u32 kNothingSaid = 0xFFFF'FFFF;

 private:
  void send_init_data();

  Buffer list_;
};

}  // namespace host
