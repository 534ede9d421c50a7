#include "display/blocks/swmpr.h"

#include <algorithm>
#include <cstdlib>

namespace GXV {
namespace {
using BrightnessCode = FigureRegister<0x8034>;
using SourceLines = FigureRegister<0x8038>;
using Temperature = FigureRegister<0x803C>;
using Voltage = FigureRegister<0x8040>;
}  // namespace

UPBlock_SWMPR::UPBlock_SWMPR(PipeServices& pipe) : pipe_(pipe), source_lines_(pipe), voltage_(pipe) {
  source_lines_.attach(*this);
  voltage_.attach(*this);
}

void UPBlock_SWMPR::did_boot() {
  source_lines_.load();
  pipe_.block_data.add<&DBSRCompensator::get_record, &DBSRCompensator::set_record>(28, source_lines_, {4, 4});
}

bool UPBlock_SWMPR::load_voltages() {
  voltage_.load();
  reconfigure();
  return true;
}

void UPBlock_SWMPR::program() {
  pipe_.stream.writeDirect(BrightnessCode{source_lines_.code()});
  pipe_.stream.writeDirect(SourceLines{source_lines_.value()});
  pipe_.stream.writeDirect(Temperature{temperature_});
  pipe_.stream.writeDirect(Voltage{voltage_.value()});
}

void UPBlock_SWMPR::reconfigure() {
  if (!is_running_) return;
  program();
  pipe_.request_kpe();
}

void UPBlock_SWMPR::set_running(bool on) {
  if (!std::exchange(is_running_, on) && on) program();
}

void UPBlock_SWMPR::set_brightness(u16 code, bool is_dimmed_digitally) {
  source_lines_.set_code(code);
  voltage_.set_code(code, is_dimmed_digitally);
}

void UPBlock_SWMPR::set_temperature(s32 temperature) {
  constexpr u32 kNegative = 1 << 7, kMost = 127;
  const u32 degrees = std::min<u32>((static_cast<u32>(std::abs(temperature)) + 0x8000) >> 16, kMost);
  temperature_ = degrees | (temperature < 0 ? kNegative : 0);
  reconfigure();
}

}  // namespace GXV
