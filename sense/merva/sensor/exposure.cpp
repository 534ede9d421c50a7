#include "sense/merva/sensor/exposure.h"

#include <algorithm>

#include "sense/front_ends/command_words.h"
#include "sense/merva/sensor/frame_channels.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/registers.h"

MervaExposure merva_exposure;

namespace {
u16 applied, in_force, pending;
bool is_sent_with_frame;  // a change is sent with the next frame's commands

void set_exposure_in_force(u16 exposure) { in_force = pending = exposure; }
}  // namespace

u32 merva_chip_select_profile(u32 index) {
  if (merva_chip_mode == kMervaDirectSensorAccess || index >= kMervaProfileCount) return 1;
  merva_exposure.profile = static_cast<u8>(index);
  return 0;
}

// Converts an exposure to the format of the chip's register. The limit determines which of three ranges the register
// uses.
u16 merva_exposure_code(u16 value) {
  constexpr u32 kMaxCode = 2046;
  struct Range {
    u32 longest, bits;
  };
  const u32 limit = merva_exposure.limit, exposure = std::min<u32>(value, limit);
  if (exposure > kMaxMervaExposure) return kMaxCode;
  Range range{1365, 0x1000};
  if (limit > 2730)
    range = {4095, 0};
  else if (limit > 1365)
    range = {2730, 0x800};
  return static_cast<u16>(exposure * kMaxCode / range.longest | range.bits);
}

void merva_exposure_start() {
  merva_exposure_cancel_change();
  set_exposure_in_force(merva_exposure.target());
  applied = in_force;
  merva_exposure_word = merva_exposure_code(in_force);
  merva_chip_write_reg(kMervaExposureRegister, merva_exposure_word);
}

void merva_exposure_refresh() {
  merva_exposure_cancel_change();
  const u16 code = merva_exposure_code(merva_exposure.target());
  if (code == merva_exposure_word) return;
  merva_chip_write_reg(kMervaExposureRegister, code);
  set_exposure_in_force(merva_exposure.target());
  merva_exposure_word = code;
}

void merva_exposure_send_with_frame() {
  in_force = pending;
  const u16 code = merva_exposure_code(merva_exposure.target());
  if (code == merva_exposure_word) {
    merva_exposure_cancel_change();
    return;
  }
  merva_send_with_frame(chip_command(kWriteRegisters, kMervaExposureRegister), code);
  is_sent_with_frame = true;
  pending = merva_exposure.target();
  merva_exposure_word = code;
}

void merva_exposure_cancel_change() {
  if (is_sent_with_frame) merva_send_with_frame(0, 0);
  is_sent_with_frame = false;
}

void merva_update_exposure_of_latest_frame() { applied = in_force; }
u16 merva_exposure_of_latest_frame() { return applied; }
