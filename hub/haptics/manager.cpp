#include "hub/haptics/manager.h"

#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/framework/log.h"
#include "hub/framework/services/aggregate_protocol.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/haptics/trace.h"
#include "kernel/host/io_reporting.h"

namespace {
constexpr u64 kStackSize = 8192;
constexpr u32 kThreadPriority = 19;
constexpr u32 kMotorChainId = 'aohp';  // the audio service's chain that drives the motor
}  // namespace

IoStatus HapticsManager::init(RunLoop&) {
  loop_.init("haptics-manager", nullptr, kStackSize, kThreadPriority);
  run_loop = &loop_;
  update_.init<&HapticsManager::update_amplifiers>(this);
  play_.init<&HapticsManager::play_next>(this);
  for (RunLoopEventSource* const source : {&update_, &play_}) loop_.addEventSource(*source);
  for (HapticsAmp& amplifier : amplifiers_) {
    amplifier.power_down.init(power_down, &amplifier);
    loop_.addEventSource(amplifier.power_down);
  }
  return IoStatus::ok;
}

void HapticsManager::systemReady(RunLoop&) {
  audio_ = HMX_service_find_by_name("bev-audio");
  if (!audio_) HMX_log(kLogDebug, "Missing bev-audio service!\n");
  wake_hints_ = HMX_service_find_by_name("wakehint");
  if (!wake_hints_) HMX_log(kLogDebug, "Missing wakehint service!\n");
  register_counters();
}

void HapticsManager::register_counters() {
  static constexpr struct {
    Outcome outcome;
    const char* name;
  } kChannels[] = {{kRequestReceived, "Req received"},
                   {kQueueWasFull, "Dropped-QueFull"},
                   {kRefused, "Dropped-Policy"},
                   {kFailed, "Dropped-Error"}};
  static constexpr const char* kClients[] = {"AP", "CVL"};
  u64 id = reinterpret_cast<u64>(this) << 32;
  for (const auto& [outcome, name] : kChannels) {
    const KSQ_ioreport_channel channel{
        .id = id,
        .name = name,
        .group = "BEV_Haptics",
        .category = 2,
        .unit = kUnitCount,
        .count = std::size(kClients),
        .kind = kIoReportArray,
        .provider = {.array = [](void* counters, u32 client) { return static_cast<u64*>(counters)[client]; }},
        .context = counters_[outcome],
        .element_names = kClients,
        .element_name_count = std::size(kClients)};
    ignore(_ksq_ioreport_register_channel(&channel));
    id += u64{1} << 32;
  }
}

// Handles the notification that the audio service is available.
void HapticsManager::notify(const Notification& notification) {
  if (notification.kind != Notification::audio_haptics) return HMXService::notify(notification);
  if (notification.code && audio_) is_active_ = true;
  HMX_log(kLogDebug, "HapticsManager service Active!");
}

IoStatus HapticsManager::getProperty(u32 key, Writer& out, Client) {
  switch (key) {
    case kChannelSettings:
      if (out.remaining() < sizeof(ChannelSettings)) return HMX_failure(IoStatus::bad_argument);
      return settings_ ? HMX_reply(out, *settings_) : IoStatus::not_ready;
    case kAmplifiers: {
      if (out.remaining() < 3 * sizeof(u32) * amplifiers_.size()) return HMX_failure(IoStatus::error);
      for (const HapticsAmp& amplifier : amplifiers_)
        for (const u32 word : {static_cast<u32>(amplifier.state), amplifier.pending, amplifier.channel})
          out.write(word);
      return IoStatus::ok;
    }
    case kFirstPolicyValue:
    case kSecondPolicyValue:
      if (out.write(key == kFirstPolicyValue ? HapticsPolicy::kFirstValue : HapticsPolicy::kSecondValue))
        return IoStatus::ok;
      return HMX_failure(IoStatus::error);
    default: return IoStatus::error;
  }
}

IoStatus HapticsManager::setProperty(u32 key, Bytes data, Client) {
  Reader reader(data);
  switch (key) {
    case kChannelSettings:
      if (data.size() != sizeof(ChannelSettings)) return HMX_failure(IoStatus::bad_argument);
      settings_ = reader.read<ChannelSettings>();
      return IoStatus::ok;
    case kGainOverride:
      if (data.size() != sizeof(s32)) return HMX_failure(IoStatus::bad_argument);
      gain_override_ = reader.read<s32>();
      return IoStatus::ok;
    case kPowerDownDelay: {
      const u32 amplifier = reader.read<u32>(), delay = reader.read<u32>();
      if (reader.failed() || reader.remaining() || amplifier >= amplifiers_.size())
        return HMX_failure(IoStatus::bad_argument);
      amplifiers_[amplifier].delay = delay;
      return IoStatus::ok;
    }
    case kHapticsVerbose:
      if (data.empty()) return HMX_failure(IoStatus::bad_argument);
      is_verbose_ = reader.read<u8>();
      return IoStatus::ok;
    default: return IoStatus::error;
  }
}

IoStatus HapticsManager::processCommand(u32 code, Bytes data, Writer& out) {
  if (code != kPlayDetent && code != kPlayAsset) return HMXService::processCommand(code, data, out);
  const IoStatus status = code == kPlayDetent ? play_detent(data) : play_asset(data);
  if (status != IoStatus::ok) trace(HapticsEvent::command_failed, static_cast<u32>(status), code);
  return status;
}

IoStatus HapticsManager::play_detent(Bytes data) {
  if (data.size() != sizeof(PlayDetentRequest)) return HMX_failure(IoStatus::bad_argument);
  const auto detent = Reader(data).read<PlayDetentRequest>();
  trace(HapticsEvent::detent_requested, detent.client, detent.id, detent.settings, settings_.has_value());
  if (!settings_) return IoStatus::not_ready;
  if (detent.settings >= settings_->size()) return HMX_failure(IoStatus::bad_argument);
  const HapticChannelSettings& settings = (*settings_)[detent.settings];
  PlayAssetRequest asset{
      .client = detent.client, .id = detent.id, .time = detent.time, .priority = settings.priority};
  for (u32 channel = 0; channel < kHapticChannelCount; ++channel) {
    asset.gains[channel] = static_cast<s32>(s64{settings.gains[channel]} * detent.scales[channel] >> 16);
    asset.assets[channel] = settings.assets[channel];
    asset.silence[channel] = settings.silence[channel];
  }
  return play_asset(asset);
}

IoStatus HapticsManager::play_asset(Bytes data) {
  if (data.size() != sizeof(PlayAssetRequest)) return HMX_failure(IoStatus::bad_argument);
  return play_asset(Reader(data).read<PlayAssetRequest>());
}

IoStatus HapticsManager::play_asset(const PlayAssetRequest& asset) {
  const u64 now = HMX_get_time(), last = std::exchange(last_request_, now);
  trace(HapticsEvent::asset_requested, asset.client, asset.id, is_active_, static_cast<u32>(now - last));
  if (!is_active_) return IoStatus::not_ready;
  if (is_verbose_)
    HMX_log(kLogDebug,
            "Received PlayAsset request: timestamp:%llu client:%d priority:%d requestID:%d index:%d,%d "
            "gain:%d,%d presilence:%d,%d\n",
            static_cast<unsigned long long>(asset.time), asset.client, asset.priority, asset.id,
            asset.assets[0], asset.assets[1], asset.gains[0], asset.gains[1], asset.silence[0],
            asset.silence[1]);
  if (asset.client >= kHapticsClientCount) return HMX_failure(IoStatus::bad_argument);
  const HapticsPlayRequest request = make_play_request(asset);
  count(kRequestReceived, asset.client);
  if (!request.amplifier_count) return IoStatus::ok;
  const IoStatus status = policy_.enqueue(request, is_playing_);
  trace(HapticsEvent::playback_queued, request.word, static_cast<u32>(status), policy_.count(), is_playing_);
  trace_amplifiers();
  if (status == IoStatus::busy) count(kRefused, asset.client);
  if (status == IoStatus::no_space) count(kQueueWasFull, asset.client);
  if (status == IoStatus::ok) request_update();
  return status;
}

HapticsPlayRequest HapticsManager::make_play_request(const PlayAssetRequest& asset) {
  constexpr u32 kNumberBits = 28;
  const u32 number = asset.id & ((1u << kNumberBits) - 1);
  HapticsPlayRequest request{
      .client = asset.client, .word = asset.client << kNumberBits | number, .time = asset.time};
  for (HapticsAmp& amplifier : amplifiers_) {
    const u32 channel = amplifier.channel;
    request.gains[channel] = gain_override_.value_or(asset.gains[channel]);
    request.assets[channel] = asset.assets[channel];
    request.silence[channel] = asset.silence[channel];
    if (asset.assets[channel] != kNoAsset && asset.gains[channel] >= 1)
      request.amplifiers[request.amplifier_count++] = &amplifier;
  }
  return request;
}

void HapticsManager::trace_amplifiers() const {
  for (const HapticsAmp& amplifier : amplifiers_) trace(amplifier);
}

void HapticsManager::request_update() {
  has_changed_ = true;
  update_.signal();
}

// Switches the amplifiers to the states that the waiting requests need. Playback starts only after all amplifiers have
// been updated.
void HapticsManager::update_amplifiers() {
  if (std::exchange(is_updating_, true)) return;
  while (std::exchange(has_changed_, false))
    for (HapticsAmp& amplifier : amplifiers_) update(amplifier);
  is_updating_ = false;
  play_.signal();
}

void HapticsManager::update(HapticsAmp& amplifier) {
  if (amplifier.pending && !amplifier.is_on_or_powering_up()) {
    if (amplifier.state == HapticsAmp::State::held_on)
      trace(HapticsEvent::amplifier_hold_ended, amplifier.channel);
    amplifier.power_down.stop();
    send(amplifier, kPowerUp);
  } else if (!amplifier.pending && amplifier.is_on_or_powering_up()) {
    if (!amplifier.delay) return send(amplifier, kGoIdle);
    trace(HapticsEvent::amplifier_hold_started, amplifier.channel, amplifier.delay);
    amplifier.power_down.signal_after(amplifier.delay * kMillisecond);
    send(amplifier, HapticsPolicy::holdEvent());
  }
}

u32 HapticsManager::power_down(void* context) {
  HapticsAmp& amplifier = *static_cast<HapticsAmp*>(context);
  if (amplifier.pending) {
    // The waiting request can still be replaced by one that does not need this amplifier.
    amplifier.power_down.signal_after(kMillisecond);
    return 0;
  }
  trace(HapticsEvent::amplifier_hold_timed_out, amplifier.channel);
  amplifier.manager.send(amplifier, kGoIdle);
  return 0;
}

void HapticsManager::send(HapticsAmp& amplifier, AmplifierEvent event) {
  using State = HapticsAmp::State;
  amplifier.state = event == kGoIdle    ? State::going_idle
                    : amplifier.pending ? State::powering_up
                                        : State::held_on;
  const u32 sequence = events_++;
  amplifier.sequence = sequence;
  trace(HapticsEvent::amplifier_requested, amplifier.channel, event, sequence);
  amplifier.has_pending_request = true;
  const ClientPowerRequest message{
      .chain = kMotorChainId,
      .sequence = sequence,
      .time = HMX_get_time(),
      .amplifier = amplifier.selector,
      .state = event,
      .parameter = 2,
      .completion =
          [](u32 status, const ClientPowerRequest& answered) {
            HapticsAmp& amplifier = *static_cast<HapticsAmp*>(answered.context);
            trace(HapticsEvent::amplifier_answered, amplifier.channel, answered.state, answered.sequence,
                  status);
            amplifier.manager.loop_.run([&amplifier, status, sequence = answered.sequence,
                                         event = static_cast<AmplifierEvent>(answered.state)] {
              HapticsManager& manager = amplifier.manager;
              if (status && manager.is_verbose_)
                HMX_log(kLogDebug, "Amp request failed: result:%d\n", status);
              manager.on_amplifier_response(amplifier, sequence, event, status);
            });
          },
      .context = &amplifier};
  Writer reply({});
  const IoStatus status = HMX_service_call(audio_, kPowerRequest, bytes_of(message), reply);
  if (status == IoStatus::ok) return;
  trace(HapticsEvent::amplifier_failed, amplifier.channel, event, sequence, static_cast<u32>(status));
  if (is_verbose_)
    HMX_log(kLogDebug, "Amp request error: ID:%d; result:%d; amp:%d\n", sequence, static_cast<int>(status),
            amplifier.selector);
  on_amplifier_response(amplifier, sequence, event, static_cast<u32>(status));
}

// Handles the audio service's answer to a request to switch an amplifier. Then lets play_next() start the play request
// that waits for the amplifier, or drop it if the amplifier could not be switched on.
void HapticsManager::on_amplifier_response(HapticsAmp& amplifier, u32 sequence, AmplifierEvent event,
                                           u32 status) {
  using State = HapticsAmp::State;
  if (sequence == amplifier.sequence) {
    // The audio service can report a failure twice: as the result of the call and through the completion. Only the
    // first report counts.
    if (!std::exchange(amplifier.has_pending_request, false)) return;
    if (status || event == kGoIdle)
      amplifier.state = State::off;
    else if (amplifier.state == State::powering_up)
      amplifier.state = State::powered;
    play_.signal();
  }
  if (event == kGoIdle) send_wake_hint(kAggregateSend);
}

void HapticsManager::play_next() {
  const HapticsPlayRequest* const next = policy_.peek();
  if (!next) return;
  trace(HapticsEvent::next_playback_selected, 1, is_playing_);
  trace(*next);
  if (is_playing_ || has_changed_ || is_updating_) return;
  const std::span amplifiers = std::span(next->amplifiers).first(next->amplifier_count);
  const bool are_powered = std::ranges::all_of(
      amplifiers, [](auto* amplifier) { return amplifier->state == HapticsAmp::State::powered; });
  if (!are_powered && std::ranges::all_of(amplifiers, &HapticsAmp::is_on_or_powering_up)) return;
  if (!are_powered && is_verbose_) HMX_log(kLogDebug, "Amps failed to enable; dropping request");
  const u32 client = next->client, play = ++plays_;
  is_playing_ = true;
  const IoStatus status = are_powered ? start_playback(*next) : IoStatus::error;
  if (status == IoStatus::ok) return;
  if (is_verbose_) HMX_log(kLogDebug, "Play request failed\n");
  trace(HapticsEvent::playback_failed, next->word);
  trace(HapticsEvent::playback_ended, 0, static_cast<u32>(status));
  finish_playback(play);
  count(kFailed, client);
}

IoStatus HapticsManager::start_playback(const HapticsPlayRequest& request) {
  ClientPlayHapticRequest message{
      .chain = kMotorChainId,
      .request = request.word,
      .time = request.time,
      .sequence = plays_,
      .completion =
          [](u32 status, const ClientPlayHapticRequest& played) {
            HapticsManager& manager = *static_cast<HapticsManager*>(played.context);
            trace(HapticsEvent::playback_ended, played.request, status);
            manager.loop_.run([&manager, play = played.sequence] { manager.finish_playback(play); });
          },
      .context = this};
  for (const HapticsAmp* const amplifier : std::span(request.amplifiers).first(request.amplifier_count)) {
    const u32 channel = amplifier->channel;
    message.entries[message.count++] = {amplifier->selector, request.assets[channel],
                                        request.silence[channel], request.gains[channel]};
  }
  Writer reply({});
  trace(HapticsEvent::playback_started, request.word);
  const IoStatus status =
      HMX_service_call(audio_, kHapticRequest, bytes_of(message).first(message.size(message.count)), reply);
  if (status != IoStatus::ok) trace(HapticsEvent::playback_refused, request.word, static_cast<u32>(status));
  return status;
}

// Ends the current playback. If a play request fails, the audio service can report this twice: as the result of the
// call and through the completion. Only the first report has an effect.
void HapticsManager::finish_playback(u32 play) {
  if (play != plays_ || !std::exchange(is_playing_, false)) return;
  policy_.pop();
  trace_amplifiers();
  request_update();
}

void HapticsManager::count(Outcome outcome, u32 client) {
  constexpr u32 kFirstHint = 57;
  ++counters_[outcome][client];
  const u32 kind = client < 2 ? kFirstHint + 2 * outcome + client : 0;
  const u32 message[] = {kind, 1};
  send_wake_hint(kAggregateSumAndSendLater, bytes_of(message));
}

void HapticsManager::send_wake_hint(u32 code, Bytes data) {
  Writer reply({});
  if (wake_hints_) ignore(HMX_service_call(wake_hints_, code, data, reply));
}

namespace {
constinit HapticsManager manager;
}  // namespace

SERVICE(haptics_manager, manager);
