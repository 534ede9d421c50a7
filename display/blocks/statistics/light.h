// Measures the light of parts of the picture. The host reads the sums. A worker also sends those of each new frame to
// the service of the light sensor.
#pragma once
#include "display/block_base/block.h"
#include "display/blocks/statistics/light_messages.h"
#include "display/blocks/statistics/light_record.h"
#include "display/library/scheduler.h"

namespace GXV {

class UPBlock_ALSS_v1 final : public UPBlock {
 public:
  static constexpr u32 kWindowCount = 16, kChannelCount = 4;

  using UPBlock::UPBlock;

  bool did_boot() override;
  bool did_power_on() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion& region) override;
  u32 int_mask() const override { return kFrameStartedInterruptMask; }
  void int_handler(u32 status, u32 frame) override;
  void on_panel_stopped();  // reports that the panel emits no light until the next frame

  // Handles a request of the light sensor's service.
  GXVStatus alss_handler(u64 function, u64 data, u64 context);

  // The record that the host reads and writes.
  GXVStatus get_config(GXVALSSConfig& record);
  GXVStatus set_config(const GXVALSSConfig& record) { return apply_config(record, false); }

 private:
  static constexpr u32 kMaxRecords = 8;  // number of records that can wait for the worker
  static constexpr u32 kNoFrame = ~0u;
  // Interrupt: the frame is being sent to the panel, and its sums are complete.
  static constexpr u32 kFrameStartedInterruptMask = 1 << 20;

  union Control {
    static constexpr u32 offset = 0x94004;
    u32 word = 0;
    Bit32<0> enabled;
    Bit32<1> latches;  // requests a copy of the sums; cleared by the hardware when the copy can be read
  };
  struct CapturedFrame {
    bool is_in_use;
    FrameLightSums frame;
  };

  GXVStatus configure(const LightStatisticsSettings& settings);
  GXVStatus configure_callback(LightCallback callback, void* context);
  GXVStatus apply_config(const GXVALSSConfig& record, bool is_for_sensor);
  void set_capturing(bool on);
  bool read_brightness_sums();
  void send_data(u64 time, u32 frame);
  void abort_capture();
  bool is_measuring() const { return is_capturing_ || is_requested_; }

  std::array<GXVALSSConfig::Window, kWindowCount> windows_{};
  std::array<u32, 3> coefficients_{};
  std::array<std::array<u64, kWindowCount>, kChannelCount> sums_{};
  u32 control_ = 0;
  u32 last_counter_ = kNoFrame, last_frame_sent_ = kNoFrame;
  Property<RuntimeProperty::enableAmbientLightSensorStatistics> is_requested_{pipe.properties, *this, false};
  bool is_capturing_ = false;
  bool is_for_sensor_ = false;  // `windows_` were set by the light sensor's service, not by the host

  Ref<UPAsynchronousScheduler> worker_;  // runs the callback
  LightCallback callback_ = nullptr;
  void* context_ = nullptr;
  std::array<CapturedFrame, kMaxRecords> captures_{};  // a record belongs to the worker while it is in use
  u32 next_capture_ = 0;
};

}  // namespace GXV
