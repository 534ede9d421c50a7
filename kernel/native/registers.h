// Device registers in unit tests: models of the simulated chip respond at the addresses that a driver uses.
#pragma once
#include "soc/core/device.h"

class NativeRegisterWindow {
 public:
  NativeRegisterWindow(u64 base, u64 size, soc::Device& device);
  ~NativeRegisterWindow();
  NativeRegisterWindow(const NativeRegisterWindow&) = delete;

  u64 base, size;
  soc::Device& device;
};

extern unsigned native_register_accesses;  // number of accesses so far; tests may reset it
