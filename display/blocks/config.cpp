#include "display/blocks/config.h"

#include "display/blocks/tunables.h"
#include "display/blocks/underrun_trigger.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
constexpr u32 kCapturedRegisterOffsets[UPBlock_Config::kCapturedRegisterCount] = {
    0x46040, 0x46198, 0x46090, 0x46044, 0x46048, 0x4604C, 0x46050, 0x46054, 0x46058, 0x46094,
    0x46098, 0x4609C, 0x460A0, 0x460A4, 0x460A8, 0x460AC, 0x460B0, 0x461D0, 0x46074, 0x46078,
    0x4607C, 0x46080, 0x46084, 0x460DC, 0x46120, 0x46124, 0x46128, 0x4612C, 0x46158, 0x4619C,
    0x461A0, 0x461A4, 0x461A8, 0x460C4, 0x461B4, 0x460CC, 0x461D4, 0x4629C, 0x462A4, 0x462A8};
// The first registers are written by the next frame instead of at power-on.
constexpr u32 kDeferredRegisterCount = 2;
constexpr u32 kRegister46040Index = 0, kPriorityControlIndex = 2, kLatencyControlIndex = 28;

using Start = WordRegister<0>;
using ProcessedFrameSize = HalfwordPairRegister<0x4603C>;  // width and height
constexpr u32 kFrameSizeAfterReset = 0x20'0020;
using CounterHoldControl = WordRegister<0x46130>;
using Status = WordRegister<0x46134>;
using Stop = WordRegister<0x46138>;
enum StopReason : u32 { kUnderrun = 1, kInterrupts = 2 };
using StopInterruptMask = WordRegister<0x45834>;
using QosDebug = WordRegister<0x46140>;  // the firmware writes the same value to the next register

// The first of four registers for the part of the panel that is updated: its position and size with the margin for the
// filters, then both without the margin
constexpr u32 kUpdateRegionRegister = 0x462B4;

// The first of four registers that contain the pipe's current position in the frame
using CurrentScanPosition = WordRegister<0x460B4>;
}  // namespace

bool UPBlock_Config::did_boot() {
  debug_ = {.reports_latency = gxv_boot_arg("gxv_latency_stats", 1) != 0,
            .stops_on_underrun = gxv_boot_arg("gxv_gate_on_underrun", 0) != 0,
            .stopping_interrupts = gxv_boot_arg("gxv_gate_on_intr", 0),
            .fifo_threshold = gxv_boot_arg("gxv_out_fifo_thresh", 0),
            .trigger_mask = gxv_boot_arg("gxv_trgr", 0),
            .analyser_profile = gxv_boot_arg("gxv_ocla_profile", 0)};
  read_register_trace();
  for (u32 i = 0; i < kCapturedRegisterCount; ++i)
    captured_[i] = stream.read<Start>(kCapturedRegisterOffsets[i]).word;
  captured_[kRegister46040Index] &= ~3u;
  captured_[kLatencyControlIndex] |= 1;
  stream.write(kCapturedRegisterOffsets[kLatencyControlIndex], {&captured_[kLatencyControlIndex], 1});
  if (stream.read<ProcessedFrameSize>().word == kFrameSizeAfterReset)
    stream.write(ProcessedFrameSize(pipe.width, pipe.height));
  qos_debug_.reset(captured_[kPriorityControlIndex] >> 2 & 1);
  return true;
}

void UPBlock_Config::read_register_trace() {
  if (register_trace_.read_configuration(pipe)) {
    log_error("GXV: found EDT PIO trace configuration\n");
    has_register_trace_ = true;
  }
  if (register_trace_.read_boot_arguments()) {
    log_error("GXV: found boot-arg PIO trace configuration\n");
    has_register_trace_ = true;
  }
  if (!has_register_trace_) return;
  if (debug_.analyser_profile >= 2) {
    log_error("GXV: ignoring PIO trace config because an OCLA profile is used\n");
    has_register_trace_ = false;
    return;
  }
  debug_.analyser_profile = 1;
  register_trace_.log();
}

bool UPBlock_Config::did_power_on() {
  mark_all_registers_dirty();
  program_active_size();
  restore_registers(17, kCapturedRegisterCount);
  restore_registers(kDeferredRegisterCount, 17);
  if (debug_.stops_on_underrun) stream.write(Stop{kUnderrun});
  if (debug_.stopping_interrupts) {
    stream.write(Stop{kInterrupts});
    stream.write(StopInterruptMask{debug_.stopping_interrupts});
  }
  if (debug_.trigger_mask && gxv_boot_args_available()) trigger_trace_on_underruns(debug_.trigger_mask);
  return true;
}

void UPBlock_Config::mark_all_registers_dirty() {
  needs_captured_ = needs_size_ = true;
  UPBlock::mark_all_registers_dirty();
}

void UPBlock_Config::restore_registers(u32 first, u32 last) {
  for (u32 i = first; i < last; ++i) stream.write(kCapturedRegisterOffsets[i], {&captured_[i], 1});
}

GXVStatus UPBlock_Config::program_frame(const SwapRequest&, bool) {
  if (std::exchange(needs_captured_, false)) {
    restore_registers(0, kDeferredRegisterCount);
    program_active_size();
  }
  if (std::exchange(settings_changed, false))
    for (const u32 next : {0, 4}) stream.write(QosDebug{qos_debug_}, next);
  if (std::exchange(needs_full_program, false)) stream.write(CounterHoldControl{held});
  return GXV_OK;
}

GXVStatus UPBlock_Config::program_active_region(const ActiveRegion& region) {
  const auto pair = [](auto high, auto low) { return HalfwordPairRegister<0>(high, low).word; };
  const Rectangle &margin = region.margin, &aligned = region.aligned;
  const u32 words[] = {pair(margin.x, margin.y), pair(margin.width, margin.height),
                       pair(aligned.x, aligned.y), pair(aligned.width, aligned.height)};
  stream.write(kUpdateRegionRegister, words);
  return GXV_OK;
}

u32 UPBlock_Config::read_config_status() const { return stream.read<Status>().word; }

bool UPBlock_Config::read_counters(std::array<u32, 4>& counters) const {
  std::array<u32, 4> words;
  stream.read(CurrentScanPosition::offset, words);
  counters = {words[3] & 0xFFFF, words[0], words[1], words[2]};
  return true;
}

void UPBlock_Config::trace_interrupt() const {
  if (!debug_.reports_latency || !_ksq_kdebug_is_recording) return;
  const auto word = [&](u32 offset) { return stream.read<Start>(offset).word; };
  const auto half = [&](u32 offset) { return word(offset) & 0xFFFF; };
  std::array<u32, 4> counters;
  read_counters(counters);
  trace(TraceCode::pipe_latencies_1, half(0x46150), half(0x46154));
  trace(TraceCode::pipe_latencies_2, counters[1], counters[2], counters[3], counters[0]);
  trace(TraceCode::pipe_latencies_3, word(0x460D0), word(0x460D4), word(0x460D8), half(0x4617C));
  trace(TraceCode::pipe_latencies_4, half(0x46180));
}

// The tunables (tunables.cpp) write the same value to register 0x46040 for every panel. So this function need not read
// the register.
bool UPBlock_Config::default_bit9() const { return kRegister46040Value >> 9 & 1; }

void UPBlock_Config::set_active_size(u32 width, u32 height) {
  if (width == width_ && height == height_) return;
  width_ = width;
  height_ = height;
  needs_size_ = true;
}

void UPBlock_Config::get_active_size(u32* width, u32* height) const {
  if (width) *width = width_;
  if (height) *height = height_;
}

void UPBlock_Config::program_active_size() {
  if (!needs_size_ || !width_ || !height_) return;
  stream.write(ProcessedFrameSize(width_, height_));
  needs_size_ = false;
}

}  // namespace GXV
