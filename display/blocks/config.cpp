#include "display/blocks/config.h"

namespace GXV {
namespace {
constexpr u32 kRegisters[UPBlock_Config::kCaptured] = {
    0x46040, 0x46198, 0x46090, 0x46044, 0x46048, 0x4604C, 0x46050, 0x46054, 0x46058, 0x46094,
    0x46098, 0x4609C, 0x460A0, 0x460A4, 0x460A8, 0x460AC, 0x460B0, 0x461D0, 0x46074, 0x46078,
    0x4607C, 0x46080, 0x46084, 0x460DC, 0x46120, 0x46124, 0x46128, 0x4612C, 0x46158, 0x4619C,
    0x461A0, 0x461A4, 0x461A8, 0x460C4, 0x461B4, 0x460CC, 0x461D4, 0x4629C, 0x462A4, 0x462A8};
constexpr u32 kWithTheFrame = 2;  // the first ones are written by the next frame, not at power-on

using Start = FigureRegister<0>;
using Hold = FigureRegister<0x46130>;
using QosDebug = FigureRegister<0x46140>;  // and the next one
}  // namespace

bool UPBlock_Config::did_boot() {
  for (u32 i = 0; i < kCaptured; ++i) captured_[i] = stream.read<Start>(kRegisters[i]).word;
  captured_[0] &= ~3u;
  qos_debug_.reset(captured_[2] >> 2 & 1);
  return true;
}

bool UPBlock_Config::did_power_on() {
  settings_changed = true;
  restore(17, kCaptured);
  restore(kWithTheFrame, 17);
  return UPBlock::did_power_on();
}

void UPBlock_Config::restore(u32 first, u32 last) {
  for (u32 i = first; i < last; ++i) stream.write(kRegisters[i], {&captured_[i], 1});
}

GXVStatus UPBlock_Config::program_frame(const SwapRequest&, bool) {
  if (std::exchange(needs_full_program, false)) {
    restore(0, kWithTheFrame);
    stream.write(Hold{0});
  }
  if (std::exchange(settings_changed, false))
    for (const u32 next : {0, 4}) stream.write(QosDebug{qos_debug_}, next);
  return GXV_OK;
}

}  // namespace GXV
