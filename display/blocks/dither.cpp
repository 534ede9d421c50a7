#include "display/blocks/dither.h"

#include <algorithm>

#include "display/library/log.h"
#include "kernel/crash.h"

namespace GXV {
namespace {
constexpr u32 kPhasesRegister = 0x8'0000, kControlRegister = 0x8'0004, kPictureSizeRegister = 0x8'000C,
              kModeRegister = 0x8'0010, kOutputWidthRegister = 0x8'0014, kCounterHoldRegister = 0x8'0018,
              kStatusRegister = 0x8'001C, kOutputFormatRegister = 0x8'1000;
// Registers of unit 0. Those of unit 1 have an offset of 0x1000.
constexpr u32 kUnitControlRegister = 0x8'2000, kPeriodRegister = 0x8'247C, kSeedRegister = 0x8'2480,
              kRegionStartSeedRegister = 0x8'25B4, kRegionStartValueRegister = 0x8'25B8;
constexpr u32 kUnitRegisterStride = 0x1000;
constexpr u32 kEnabledBit = 1, kNarrowPanelBit = 2;  // bits of the control word
constexpr u32 kMinWidePanelWidth = 577;

// Returns the phase after `phase`, for a value of the sequence that equals the previous one. Other values are their own
// phase.
u32 next_phase(u32 phase, u32 period) {
  if (period != 24) return phase == 0 ? 15 : 0;
  switch (phase) {
    case 0: return 7;
    case 7: return 8;
    case 8: return 23;
    default: return 0;
  }
}
}  // namespace

std::vector<DitherSequence::State> DitherSequence::table(u32 sequence, u32 period, u32 width, u32 height) {
  constexpr u32 kLines = 4, kPixels = 4, kLinesWithout = 32;
  std::vector<State> states(height > kLinesWithout ? (height - kLinesWithout) / kLines : 0);
  u32 value = 24, phase = 24;
  bool is_repeated = false;
  for (State& state : states) {
    state = {sequence, 0, static_cast<u8>(value), is_repeated};
    for (u32 x = 0; x < width; x += kPixels) {
      // A linear feedback shift register with 19 bits
      const u32 s = sequence;
      const u32 feedback = (s ^ s >> 2 ^ s >> 6 ^ s >> 8 ^ s >> 12 ^ s >> 16) & 1;
      sequence = feedback << 18 | s >> 1;
      const u32 next = sequence % period;
      is_repeated = next == value;
      value = next;
      phase = is_repeated ? next_phase(phase, period) : value;
      if (x == 0) state.phase = static_cast<u8>(phase);
    }
  }
  return states;
}

u32& UPBlock_Dither_v3::reg_addr(u32 offset) {
  for (RegisterBank& bank : banks_)
    if (offset >= bank.base && offset < bank.base + 4 * bank.words.size())
      return bank.words[(offset - bank.base) / 4];
  KSQ_abort("%s: Illegal offset %X", __func__, offset);
}

// Changes a register and its copy in `banks_`. If the next frame will write all copies to the registers anyway, only
// the copy is changed.
void UPBlock_Dither_v3::write_register(u32 offset, u32 value) {
  reg_addr(offset) = value;
  if (!needs_banks_) stream.writeWord(offset, value);
}

bool UPBlock_Dither_v3::did_boot() {
  panel_bits_ = pipe.read_node_u32("display-panel-bit-depth", 8);
  for (RegisterBank& bank : banks_) stream.read(bank.base, bank.words);
  is_wide_ = (reg_addr(kPictureSizeRegister) & 0xFFFF) >= kMinWidePanelWidth || pipe.is_external_link;
  for (u32 i = 0; i < kUnitCount; ++i) {
    const u32 unit = i * kUnitRegisterStride, period = reg_addr(kPeriodRegister + unit),
              seed = reg_addr(kSeedRegister + unit);
    const bool is_known = i && period == reg_addr(kPeriodRegister) && seed == reg_addr(kSeedRegister);
    if (is_known)  // both units usually have the same settings, and calculating a table takes long
      tables_[i] = tables_[0];
    else if (period)
      tables_[i] = DitherSequence::table(seed, period, pipe.width, pipe.height);
  }
  return true;
}

void UPBlock_Dither_v3::mark_all_registers_dirty() {
  needs_banks_ = needs_modes_ = true;
  UPBlock::mark_all_registers_dirty();
}

void UPBlock_Dither_v3::program_control_register(bool is_enabled) {
  u32 control = reg_addr(kControlRegister) & ~(kEnabledBit | kNarrowPanelBit);
  if (!is_wide_) control |= kNarrowPanelBit;
  if (is_enabled) control |= kEnabledBit;
  write_register(kControlRegister, control);
  if (!is_enabled) {
    stream.writeWord(kControlRegister,
                     control);  // not delayed until the next frame, unlike the other registers
  } else if (!is_wide_) {
    for (u32 i = 0; i < kUnitCount; ++i)
      if (const u32 unit = reg_addr(kUnitControlRegister + i * kUnitRegisterStride); !(unit & kEnabledBit))
        write_register(kUnitControlRegister + i * kUnitRegisterStride, (unit & ~0x3Bu) | 9);
  }
}

void UPBlock_Dither_v3::program_modes() {
  write_register(kModeRegister, (reg_addr(kModeRegister) & ~15u) | (is_wide_ ? 4 : 2));
  write_register(kOutputWidthRegister, reg_addr(kOutputWidthRegister) & ~15u);
  if (is_wide_)
    write_register(kOutputFormatRegister, (reg_addr(kOutputFormatRegister) & ~0xFF0Fu) |
                                              (panel_bits_ == 8 || panel_bits_ == 10 ? 2 : 0));
}

GXVStatus UPBlock_Dither_v3::program_frame(const SwapRequest&, bool is_passthrough) {
  const bool bypass_changed = std::exchange(was_bypassed_, is_passthrough) != is_passthrough;
  if (std::exchange(settings_changed, false) || bypass_changed)
    program_control_register(is_requested_ && !is_passthrough);
  if (!(reg_addr(kControlRegister) & kEnabledBit)) return GXV_OK;
  if (std::exchange(needs_full_program, false)) write_register(kCounterHoldRegister, held);
  if (std::exchange(needs_modes_, false)) program_modes();
  if (std::exchange(needs_banks_, false))
    for (const RegisterBank& bank : banks_) stream.write(bank.base, bank.words);
  if (std::exchange(needs_size_, false))
    stream.write(kPictureSizeRegister, {&reg_addr(kPictureSizeRegister), 1});
  return GXV_OK;
}

bool UPBlock_Dither_v3::is_ready(ActiveRegion& region) {
  if (!is_requested_) return true;
  if (settings_changed || needs_banks_ || needs_modes_ || needs_size_ || was_bypassed_) return false;
  if (std::ranges::any_of(tables_, [](const auto& table) { return table.empty(); })) return false;
  if (is_wide_) return true;
  region.is_aligned_to_four = true;
  constexpr u32 kBusy = kEnabledBit | 4;
  for (u32 i = 0; i < kUnitCount; ++i)
    if ((reg_addr(kUnitControlRegister + i * kUnitRegisterStride) & kBusy) == kBusy) return false;
  return true;
}

GXVStatus UPBlock_Dither_v3::program_active_region(const ActiveRegion& region) {
  u32 phases = 0;
  for (u32 i = 0; i < kUnitCount; ++i) {
    const auto& table = tables_[i];
    if (table.empty()) return GXV_OK;
    const auto& state =
        table[std::min<std::size_t>(static_cast<u32>(region.aligned.y) / 4, table.size() - 1)];
    write_register(kRegionStartSeedRegister + i * kUnitRegisterStride, state.sequence & 0x7'FFFF);
    write_register(kRegionStartValueRegister + i * kUnitRegisterStride,
                   (state.value & 0x1F) | u32{state.is_repeated} << 8);
    phases |= (state.phase & 31) << 5 * i;
  }
  write_register(kPhasesRegister, phases);
  return GXV_OK;
}

u32 UPBlock_Dither_v3::read_status() { return stream.read<WordRegister<kStatusRegister>>().word; }

void UPBlock_Dither_v3::set_size(u32 width, u32 height) {
  reg_addr(kPictureSizeRegister) = (width & 0xFFFF) | height << 16;
  needs_size_ = true;
}

u32 UPBlock_Dither_v3::read_out_depth() const {
  const u32 width = reg_addr(kOutputWidthRegister) & 7;
  if (width % 2 == 0) return 14 - width;
  log_error("%s: unexpected value 0x%x found in DitherOutWidth", __func__, width);
  return 0;
}

}  // namespace GXV
