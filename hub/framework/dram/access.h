// The overlay: code and data of the image that lie in the system's DRAM, which is powered only while somebody needs it.
// They may be used only while a reference is held.
#pragma once
#include "kernel/power/power.h"

#define DRAM_CODE [[gnu::section(".overlay_text"), gnu::noinline]]
#define DRAM_CONST [[gnu::section(".overlay_rodata")]]
#define DRAM_DATA [[gnu::section(".overlay_data")]]

class DRAMAccess {
 public:
  static void acquire();  // the first reference maps the overlay
  static void release();  // the last one unmaps it

  // A power callback: holds a reference while the processor is on.
  static void powerStateChanged(void* context, const KSQ_power_change& change);

 private:
  static void setMapped(bool on);
};
