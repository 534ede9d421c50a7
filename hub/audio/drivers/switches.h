// Groups of registers as tables: what is written to switch a road through the audio hardware on, and off again.
#pragma once
#include <span>

#include "hub/audio/drivers/windows.h"

struct RegisterSwitch {
  AudioWindow window;
  u32 offset;
  u32 mask;
  u32 on, off = 0;
  u32 pending = 0;     // bits that clear themselves when it is done
  bool stays = false;  // it is a setting, which nobody takes back
};

// On in this order, off in the other. If one fails, it and those before it are taken back.
IoStatus enable(std::span<const RegisterSwitch> switches, bool on);
