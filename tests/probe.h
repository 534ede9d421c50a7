// The probe: registers of the simulated chip through which a test image reports to its test and reads its instructions.
// The offsets, multiples of 8, are in a header that the image and its test share.
#pragma once
#include "chip/memory_map.h"
#include "chip/probe.h"
#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"

inline const u64 probe = _ksq_vm_map_device_memory(chip::kProbeAddress, chip::kProbeRegistersSize);

inline void report(u32 offset, u64 value = 0) { write_register64(probe + offset, value); }

template <typename Scenario = u64>
Scenario scenario() {
  return static_cast<Scenario>(read_register64(probe));
}
