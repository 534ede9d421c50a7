// The primary optical front end. Its thread sets the chip up after every start, lets it measure while light is wanted,
// and passes the frames to the clients:
//
//   sequencer -> process_frame() -> clients
//
// Other threads only request light, settings (settings.h) or a restart.
#pragma once
#include "sense/front_ends/command_batch.h"
#include "sense/front_ends/front_end.h"
#include "sense/platform/comm_status.h"
#include "sense/variants/first_generation/orvane/chip.h"
#include "sense/variants/first_generation/orvane/reading.h"
#include "sense/variants/first_generation/orvane/saturation.h"
#include "sense/variants/first_generation/orvane/settings_cache.h"

// Callbacks of a client that receives the frames; they run on the front end's thread.
struct OrvaneClient {
  // Also called, without samples, when the chip has restarted and is idle.
  void (*on_frame)(const OrvaneFrame& frame);
  void (*on_restart)();  // called when the chip is ready for the first time, not after later restarts
  void (*on_request)();  // called after each FrontEnd::wake(), once any changed settings are written
};

class OrvaneFrontEnd final : public FrontEnd {
 public:
  enum State : u32 { kOff, kStopping, kIdle, kStarting, kRunning };

  constexpr OrvaneFrontEnd(Sequencer& sequencer, PinController& pins)
      : FrontEnd(frames_, kOpticalThreadProbe),
        chip_(sequencer, pins, errors),
        frames_(sequencer, kFrameChannel, commands_, ring_.words, errors.log[kQueueOverflows],
                {.channel = {.line = kTriggerLine}, .name = "orvane_pri INT"}) {}

  [[nodiscard]] bool start(u32 watchdog);
  // Returns false if there are four clients already.
  [[nodiscard]] bool add_client(const OrvaneClient& client);

  State state() const { return must_restart() ? kOff : state_; }
  bool is_measuring() const { return state() >= kStarting; }
  CommStatus request_start();  // fails if the chip is off
  CommStatus request_stop();
  CommStatus
  apply_settings();  // writes changed settings to the chip: now or, while it measures, between two frames

  // Returns the current frame with all samples, for the host. Only valid while a client processes the frame.
  const OrvaneFrame& build_host_frame() {
    reading_.add_host_only_samples(settings_, record_);
    return record_;
  }

  // Used only by the host's requests.
  CommStatus read_registers(u32 page, u32 first, std::span<u16> values);
  CommStatus read_port(u32 port, std::span<u16> values);
  CommStatus restore_window_function() { return restart_if_failed(chip_.restore_window_function()); }
  CommStatus set_power(bool on) { return ok_if(chip_.set_power(on)); }

  OrvaneErrors errors;

 private:
  u16 values_[kOrvaneRegisters.size()] = {};
  bool changed_[kOrvaneRegisters.size()] = {};

 public:
  FrontEndRegisters registers{kOrvaneRegisters, values_, changed_};
  OrvaneSaturation saturation{registers, errors};
  // Whether a setting of the measurements has changed since the last write. Changes of other registers, which for
  // example control the reaction to saturation, do not affect the measured frames.
  bool has_new_settings = false;
  CommandBatch<ChipLink::kMaxWords> batch{};

  bool apply_pending = false;     // the host's changes are written with the next frame
  bool sends_raw_frames = false;  // sends the frames to the host as they were received
  struct FaultInjections {
    u8 status12, saturation, tag8;
  } injections{};  // faults that the host injects: the number of further frames that have each fault

 private:
  static constexpr u32 kFrameChannel = 4, kTriggerLine = 4, kNoFrame = ~0u;

  void count(Fault fault) override;
  void record_queue_level(u32 max_queued, u32 rise) override { errors.record_queue_level(max_queued, rise); }
  void power_cycle() override;
  bool is_idle() const override { return state_ == kIdle; }
  void handle_request() override;
  bool process_next_frame() override;

  void process_frame(const OrvaneRawWords& received);
  void update_chip_state();
  void deliver_frame();
  void inject_faults();
  bool is_repeated_frame();
  void orvane_pri_frame_cache_reset();
  void bring_up();
  void update_state(bool is_configured);
  void notify_clients();
  void write_pending_settings();
  CommStatus orvane_pri_flush();
  bool write_settings();
  CommStatus restart_if_failed(bool is_answered);
  std::span<const OrvaneClient> clients() const { return std::span(clients_).first(client_count_); }

  OrvaneChip chip_;
  alignas(64) std::array<u16, OrvaneRawWords::kWordCount> commands_ = kOrvaneFrameFetchCommands;
  FrontEndFrameBuffer<OrvaneRawWords> ring_{};
  FrameChannel frames_;
  OrvaneClient clients_[4] = {};
  u32 client_count_ = 0;

  State state_ = kOff;
  bool has_been_up_ = false;
  bool has_received_ = false;  // whether a frame has arrived since the image started
  bool is_light_requested_ = false;
  bool is_changing_ = false;  // the settings written last are not in force yet
  u32 unconfirmed_frames_ = 0;
  bool must_stop_again_ = false;  // the chip has not confirmed that it has stopped

  OrvaneSettings settings_{};  // the settings that the frames were measured with
  OrvaneRawWords received_{};
  OrvaneReading reading_{};
  u32 last_frame_ = kNoFrame;  // identifies the last frame by its counter and its position in the sequence
  OrvaneFrame record_{};
};
