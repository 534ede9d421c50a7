// The auxiliary optical front end. Its thread sets the chip up after every start, starts the requested measurement, and
// passes each frame as a record to the client:
//
//   sequencer -> process_frame() -> client
//
// The host's requests arrive on another thread, and only store what is requested.
#pragma once
#include "kernel/drivers/peripherals/dev_pins.h"
#include "sense/front_ends/chip_link.h"
#include "sense/front_ends/front_end.h"
#include "sense/kelsund/restart_limit.h"
#include "sense/platform/comm_status.h"
#include "sense/variants/first_generation/orvane_aux/errors.h"
#include "sense/variants/first_generation/orvane_aux/frame.h"
#include "sense/variants/first_generation/orvane_aux/rates.h"
#include "sense/variants/first_generation/orvane_aux/registers.h"

constexpr u32 kAuxCoefficientCount = 256;

// Changes of the chip's step settings. Only the chip and the host interpret these settings. The first two select a kind
// of step and set its value, and require a running stream. The others require an idle chip, and ignore the value.
enum AuxStepSettingsChange : u32 {
  kAuxSetFirstStepKind,
  kAuxSetSecondStepKind,
  kAuxEnableSteps,
  kAuxDisableSteps
};

struct AuxClient {
  void (*on_record)(const kelsund_record& record);
  void (*on_restart)();  // called when the chip has started
  // Called when a frame arrives. Returns whether the time synchronisation has failed, so that the frame's time may be
  // wrong (kKelsundTimeSyncLost).
  bool (*is_time_sync_lost)();
};

class AuxiliaryFrontEnd final : public FrontEnd {
 public:
  enum State : u32 {
    kOff,
    kIdle,
    kStartingStream,
    kStreaming,
    kStoppingStream,
    kUnused,
    kSingleMeasurement,
    kStoppingSingleMeasurement
  };

  constexpr AuxiliaryFrontEnd(Sequencer& sequencer, PinController& pins, const AuxClient& client)
      : FrontEnd(frames_),
        link_(sequencer, kCommandChannel, true),
        pins_(pins),
        client_(client),
        frames_(sequencer, kFrameChannel, commands_, ring_.words, errors.log[kAuxQueueOverflows],
                {.channel = {.line = kFrameChannel},
                 .name = "orvane_aux INT",
                 .is_time_sync_lost = client.is_time_sync_lost}) {}

  [[nodiscard]] bool start(u32 watchdog);

  State state() const { return must_restart() ? kOff : next_state(); }
  CommStatus request(AuxRunMode mode);       // returns "not now" while the state is about to change
  CommStatus mode_set(u32 mode, u32 value);  // `mode`: an AuxStepSettingsChange

  CommStatus flush();  // writes changed settings
  CommStatus write_register_field_to_chip(const RegisterField& field, u32 value);
  CommStatus write_registers(u32 page, u32 address, std::span<const u16> values);
  CommStatus read_registers(u32 page, u32 address, std::span<u16> values);
  CommStatus read_port(u32 port, std::span<u16> values);
  CommStatus upload_coefficients();
  CommStatus set_power(bool on) { return ok_if(pins_.set_level(kPowerPin, on) == KSQ_ST_OK); }

  static constexpr u32 kPowerPin = 71;  // shared with the primary front end

  AuxErrors errors;

 private:
  u16 values_[kAuxRegisters.size()] = {};
  bool changed_[kAuxRegisters.size()] = {};

 public:
  FrontEndRegisters registers{kAuxRegisters, values_, changed_};
  std::array<u16, kAuxCoefficientCount> coefficients{};
  u8 selection = 0;                // the signal source that the chip measures, 0 to 3
  u8 rate = kDefaultAuxRateIndex;  // index in the table of rates

 private:
  static constexpr u32 kCommandChannel = 0, kFrameChannel = 5;
  using Frame = ChipFrame<kAuxFrameWordPairCount>;

  void count(Fault fault) override;
  void record_queue_level(u32 max_queued, u32 rise) override;
  void power_cycle() override;
  bool is_idle() const override { return state_ == kIdle || restart_limit_.is_defective(); }
  void handle_request() override { write_pending_mode(); }
  bool process_next_frame() override;

  void process_frame(const Frame& frame);
  bool check(AuxStatus status);
  bool fetch_first_frame();
  void on_state_lost();  // called when the chip has lost its state
  void bring_up();
  void update_state(AuxStatus status);
  void write_pending_mode();
  bool build_record(const Frame& frame);  // returns false if the chip has not measured
  bool parse_samples(const Frame& frame);
  void kelsund_clients_call();
  CommStatus restart_if_failed(bool is_answered);
  State next_state() const;  // returns the state that follows, with the change requested by `requested_mode_`
  bool is_streaming() const { return state_ >= kStreaming && state_ <= kUnused; }
  bool is_measuring_once() const { return state_ >= kSingleMeasurement; }

  ChipLink link_;
  PinController& pins_;
  const AuxClient client_;
  alignas(64) std::array<u16, Frame::kWordCount> commands_ = kAuxFrameFetchCommands;
  FrontEndFrameBuffer<Frame> ring_{};
  FrameChannel frames_;

  State state_ = kOff;
  AuxRunMode requested_mode_ = kAuxStopped;
  KelsundRestartLimit restart_limit_;
  bool has_restarted_ = false;          // the chip has restarted at least once since the image started
  bool was_stopping_ = false;           // the chip was stopping when it lost its state
  bool has_ignored_bad_frame_ = false;  // one bad frame was ignored
  Frame received_{};
  kelsund_record record_{};
};
