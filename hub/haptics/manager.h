// Service "bev-haptics-manager": plays clicks and taps on the haptic motor, for the host and for the rotary input. The
// audio service drives the amplifier. The manager has its own run loop; while it waits for another service, it handles
// other events.
#pragma once
#include <optional>

#include "hub/audio/protocol.h"
#include "hub/framework/services/registry.h"
#include "hub/haptics/amplifier.h"
#include "hub/haptics/policy.h"

class HapticsManager final : public HMXService {
 public:
  constexpr HapticsManager()
      : amplifiers_{
            {{.channel = 0, .selector = 16, .manager = *this, .delay = HapticsPolicy::powerDownDelay(0)},
             {.channel = 1, .selector = 1, .manager = *this, .delay = HapticsPolicy::powerDownDelay(1)}}} {}

  IoStatus init(RunLoop& main) override;
  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  void notify(const Notification& notification) override;

 private:
  // The outcomes of haptic requests. They are counted for each client, and sent to the host as hints about what has
  // kept the image awake.
  enum Outcome : u32 { kRequestReceived, kQueueWasFull, kFailed, kRefused, kOutcomeCount };

  IoStatus play_detent(Bytes data);
  IoStatus play_asset(Bytes data);
  IoStatus play_asset(const PlayAssetRequest& asset);
  HapticsPlayRequest make_play_request(const PlayAssetRequest& asset);

  void trace_amplifiers() const;
  void request_update();
  void update_amplifiers();
  void update(HapticsAmp& amplifier);
  static u32 power_down(void* amplifier);
  void send(HapticsAmp& amplifier, AmplifierEvent event);
  void on_amplifier_response(HapticsAmp& amplifier, u32 sequence, AmplifierEvent event, u32 status);

  void play_next();
  IoStatus start_playback(const HapticsPlayRequest& request);
  void finish_playback(u32 play);

  void count(Outcome outcome, u32 client);
  void send_wake_hint(u32 code, Bytes data = {});
  void register_counters();

  std::array<HapticsAmp, kHapticChannelCount> amplifiers_;
  HapticsPolicy policy_;
  bool is_playing_ = false;
  u32 plays_ = 0;
  bool has_changed_ = false, is_updating_ = false;  // the amplifiers have to be updated; an update is running
  u64 last_request_ = 0;
  u32 events_ = 0;  // number of events that were sent to the audio service

  ServiceRecord* audio_ = nullptr;
  ServiceRecord* wake_hints_ = nullptr;
  bool is_active_ = false, is_verbose_ = false;

  using ChannelSettings = std::array<HapticChannelSettings, 2>;
  std::optional<ChannelSettings> settings_;  // empty until the host has set them
  std::optional<s32> gain_override_;

  u64 counters_[kOutcomeCount][kHapticsClientCount]{};
  RunLoop loop_;
  RunLoopEventSource update_{}, play_{};
};
