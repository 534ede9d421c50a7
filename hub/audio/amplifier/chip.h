// Node 'l92a': the amplifier CS35L92. Its first channel drives a speaker, its second channel the haptic motor.
#pragma once
#include "hub/audio/amplifier/programmer.h"
#include "hub/audio/graph/node.h"
#include "hub/framework/run_loops/pin_source.h"

class AmplifierChip final : public AudioNodeBase {
 public:
  constexpr AmplifierChip() = default;

  IoStatus init(RunLoop& run_loop) override;
  void on_controller_ready() override;
  void host_power_changed(bool is_awake) override;
  void propertyChangeNotification(u32 node, u32 property, Bytes packet) override;
  void retry_failed_operations() override;
  IoStatus readRegister(Bytes address, std::span<std::byte> data) override;
  IoStatus writeRegister(Bytes address, Bytes data) override;

  // State changes that clients request.
  enum Event : u32 {
    kAmp1On,  // for the first channel; the next two events are for the second channel and for both
    kAmp2On,
    kBothAmpsOn,
    kAmp1Off,
    kAmp2Off,
    kBothAmpsOff,
    kAmp1Ready,  // for this event and the next two, setState() waits until the channels can play
    kAmp2Ready,
    kBothAmpsReady,
    kLowPower,
    kLeaveLowPower,
    kHostWakes,
    kHostSleeps,
  };
  IoStatus setState(Event event);

  bool isDeviceReady() const { return phase_ == Phase::ready; }
  // Returns whether the chip's clock is running, and waits a few milliseconds for it. Must be called before each use of
  // the chip, because it also starts the chip again if the last start has failed.
  bool is_clock_ready();

  static constexpr u32 kDumpSize = 1963;  // size of a register dump in bytes
  IoStatus getAmpRegisterDump(Writer& out) const;

 private:
  enum class Phase : u8 {
    waiting_for_reset_release,
    reset_failed,  // the reset could not be released; the next request repeats this
    start_failed,  // repeated until it succeeds
    ready,
    low_power,  // permanently, after the system's shutdown
  };

  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }
  static IoStatus set_hall_sensor_calibration(AmplifierChip& self, Bytes data);
  static IoStatus set_variant_record(AmplifierChip& self, Bytes data);
  template <auto record, auto has_record>
  static IoStatus keep(AmplifierChip& self, Bytes data);
  static IoStatus set_boost(AmplifierChip& self, Bytes data);
  static IoStatus set_protection(AmplifierChip& self, Bytes data);
  template <auto record, IoStatus (*set)(AmplifierChip&, Bytes)>
  static constexpr NodeProperty calibrated(u32 id);

  void request_reset();
  void on_reset_done(IoStatus status);
  void init_hardware();
  IoStatus start_chip();
  IoStatus restart_after_power_loss();
  IoStatus bring_up();
  IoStatus identify();
  IoStatus configure_power();
  IoStatus write_settings();
  IoStatus enable_interrupts();
  void handle_interrupt();
  IoStatus configure_interrupts(bool on);
  IoStatus clear_interrupts();
  IoStatus enter_low_power();
  IoStatus enable_amp_hw(u32 channels, bool on);
  void apply_boost();
  void apply_protection();

  IoStatus set_low_power(const u32& on);
  IoStatus set_trigger_pin(const u32& pin);
  u32 is_ready() const { return isDeviceReady(); }
  u32 bus_ready_flag() const;
  u32 global_enable_bits() const { return power_.global_enable_bits; }
  u32 channel_enable_bits() const { return power_.channel_enable_bits; }
  u32 programming_state() const { return programmer_.state; }
  u32 programmed_asset_index() const { return programmer_.asset_index; }

  AmplifierCalibration calibration_;
  AmplifierPower power_{calibration_};
  AmplifierProgrammer programmer_{power_};

  RunLoop* run_loop_ = nullptr;
  TimerRunLoopEventSource reset_{}, start_{};
  GpioRunLoopEventSource interrupt_{47, KSQ_PIN_FALLS | 4 << 9};
  Phase phase_ = Phase::waiting_for_reset_release;
  u32 failed_resets_ = 0;
  u32 low_power_ = 0, trigger_pin_ = 0;
};

// Properties that are set at the system's shutdown.
constexpr u32 kLowPowerProperty = 202, kTriggerPinProperty = 301;

extern AmplifierChip amplifier_chip;
