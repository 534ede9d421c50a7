// The overlay: code and data of the image in the system's DRAM, which is powered only when needed. Code and data of the
// overlay must only be used while a reference is held.
#pragma once
#include "kernel/power/power.h"

#define DRAM_CODE [[gnu::section(".overlay_text"), gnu::noinline]]
#define DRAM_CONST [[gnu::section(".overlay_rodata")]]
#define DRAM_DATA [[gnu::section(".overlay_data")]]

class DRAMAccess {
 public:
  static void acquire();  // the first reference maps the overlay
  static void release();  // the last reference unmaps the overlay

  // Power callback that holds a reference while the processor is on.
  static void powerStateChanged(void* context, const KSQ_power_change& change);

 private:
  static void setMapped(bool on);
};
