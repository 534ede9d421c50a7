// The global configuration of the pipe. The settings of the boot loader are restored whenever the display is powered
// on. Boot arguments enable functions that help to find out why frames are late.
#pragma once
#include "display/blocks/register_trace.h"

namespace GXV {

class UPBlock_Config final : public UPBlock {
 public:
  static constexpr u32 kCapturedRegisterCount = 40;

  using UPBlock::UPBlock;

  bool did_boot() override;
  bool did_power_on() override;
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  GXVStatus program_active_region(const ActiveRegion& region) override;
  u32 read_status() override { return read_config_status(); }

  u32 read_config_status() const;
  bool read_counters(std::array<u32, 4>& counters) const;  // reads the pipe's position in the frame
  void trace_interrupt() const;                            // writes the position and more to the host's trace
  // Returns bit 9 of register 0x46040. If it is set, active regions may be wider than usual in layers whose height is
  // not scaled.
  bool default_bit9() const;

  void set_active_size(u32 width, u32 height);
  void get_active_size(u32* width, u32* height) const;
  void program_active_size();

 private:
  void restore_registers(u32 first, u32 last);
  void read_register_trace();

  std::array<u32, kCapturedRegisterCount> captured_{};
  u32 width_ = 0, height_ = 0;  // size of the processed picture
  bool needs_size_ = false, needs_captured_ = true;

  struct {
    bool reports_latency, stops_on_underrun;
    u32 stopping_interrupts, fifo_threshold, trigger_mask, analyser_profile;
  } debug_{};
  RegisterTrace register_trace_;
  bool has_register_trace_ = false;
  Property<RuntimeProperty::qosDebug> qos_debug_{pipe.properties, *this, 0};
};

}  // namespace GXV
