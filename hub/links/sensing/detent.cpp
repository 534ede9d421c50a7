#include "hub/links/sensing/detent.h"

#include <algorithm>
#include <cstdlib>

#include "common/durations.h"
#include "hub/framework/log.h"
#include "hub/framework/profile/profiler.h"
#include "hub/framework/services/registry.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/samples.h"

void CVLDetent::systemReady(RunLoop&) {
  haptics_ = HMX_service_find_by_name("bev-haptics-manager");
  apply_filter();
}

IoStatus CVLDetent::getProperty(u32 key, Writer& out, Client client) {
  if (!haptics_) return IoStatus::offline;
  switch (key) {
    case kStepCount: return HMX_reply(out, steps_);
    case kLatestStep: return HMX_reply(out, last_step_);
    case kLatestClick: return HMX_reply(out, last_click_);
    case kSmoothing:
    case kSmoothingState: return HMX_reply(out, is_smoothing_);
    case kCurrentFilterSetting: return get_filter(out);
    case kUnusedSetting216: return HMX_reply(out, setting216_);
    case kUnusedSetting217: return HMX_reply(out, setting217_);
    default: return HMXService::getProperty(key, out, client);
  }
}

IoStatus CVLDetent::setProperty(u32 key, Bytes data, Client client) {
  if (!haptics_) return IoStatus::offline;
  Reader reader(data);
  const auto store = [&]<typename T>(T& setting) {
    const T value = reader.read<T>();
    if (reader.failed()) return IoStatus::bad_argument;
    setting = value;
    return IoStatus::ok;
  };
  switch (key) {
    case kClickGainCurve: return set_click_gain_curve(reader);
    case kSmoothing:
      if (data.empty()) return IoStatus::bad_argument;
      set_smoothing(reader.read<u8>());
      return IoStatus::ok;
    case kNewFilterSetting: return set_filter(reader);
    case kUnusedSetting216: return store(setting216_);
    case kUnusedSetting217: return store(setting217_);
    default: return HMXService::setProperty(key, data, client);
  }
}

IoStatus CVLDetent::processCommand(u32 code, Bytes data, Writer& out) {
  if (!haptics_) return IoStatus::offline;
  Reader reader(data);
  switch (code) {
    case kDetentStep:
    case kDetentStepAlias: {
      const auto step = reader.read<DetentEvent>();
      if (reader.failed()) return IoStatus::bad_argument;
      handle_detent_step(step);
      return IoStatus::ok;
    }
    case kGetDetentCurve: return get_click_gain_curve(reader, out);
    default: return HMXService::processCommand(code, data, out);
  }
}

IoStatus CVLDetent::set_click_gain_curve(Reader data) {
  const auto [curve, channel, direction] = data.read<DetentCurveSetting>();
  if (data.failed() || channel >= kHapticChannelCount || direction >= kDirectionCount)
    return IoStatus::bad_argument;
  curves_[channel][direction] = curve;
  return IoStatus::ok;
}
IoStatus CVLDetent::get_click_gain_curve(Reader request, Writer& out) const {
  const auto [curve, channel, direction] = request.read<DetentCurveSetting>();
  if (request.failed() || channel >= kHapticChannelCount || direction >= kDirectionCount)
    return IoStatus::bad_argument;
  return HMX_reply(out, curves_[channel][direction]);
}

IoStatus CVLDetent::set_filter(Reader data) {
  const u32 order = data.read<u32>();
  if (data.failed() || order > denominator_.size()) return IoStatus::bad_argument;
  auto numerator = numerator_;
  auto denominator = denominator_;
  for (u32 i = 0; i <= order; ++i) numerator[i] = from_q16(data.read<s32>());
  for (u32 i = 0; i < order; ++i) denominator[i] = from_q16(data.read<s32>());
  if (data.failed()) return IoStatus::bad_argument;
  order_ = order;
  numerator_ = numerator;
  denominator_ = denominator;
  apply_filter();
  return IoStatus::ok;
}
IoStatus CVLDetent::get_filter(Writer& out) const {
  if (out.remaining() < (2 + 2 * order_) * sizeof(u32)) return IoStatus::bad_argument;
  out.write(order_);
  for (u32 i = 0; i <= order_; ++i) out.write(to_q16(numerator_[i]));
  for (u32 i = 0; i < order_; ++i) out.write(to_q16(denominator_[i]));
  return IoStatus::ok;
}
void CVLDetent::apply_filter() {
  constexpr u32 kSettling = 2;
  filter_.init({std::span(numerator_).first(order_ + 1), std::span(denominator_).first(order_), kSettling});
}

void CVLDetent::set_smoothing(bool on) {
  if (!is_smoothing_) filter_.reset();
  is_smoothing_ = on;
}

// Writes a profiler event in the event class that haptics also use.
void CVLDetent::trace(TraceEvent event, u32 first, u32 second, u32 third, u32 fourth) {
  constexpr u32 kProfiler = 11, kClass = 9;
  if (Profiler* const profiler = HMX_profiler_get(kProfiler))
    HMX_profile_event11(profiler, kClass, static_cast<u32>(event), first, second, third, fourth);
}

void CVLDetent::handle_detent_step(const DetentEvent& step) {
  ++steps_;
  last_step_ = step;
  const u32 distance = static_cast<u32>(std::abs(step.steps));
  u32 speed =
      step.duration ? static_cast<u32>(std::min<u64>(distance * kSecond / step.duration, 0x7FFF'FFFF)) : 0;
  trace(TraceEvent::step_received, steps_, static_cast<u32>(step.time), static_cast<u32>(step.time >> 32));
  trace(TraceEvent::speed_measured, distance, step.steps <= 0, step.duration, speed);
  if (!step.steps || !step.duration) return;
  if (is_smoothing_) speed = static_cast<u32>(std::max(filter_.step(static_cast<s32>(speed)), 0));
  const Direction direction = step.steps > 0 ? forwards : backwards;
  const PlayDetentRequest click{
      .client = kHapticsDetent,
      .id = clicks_++,
      .time = HMX_get_time(),
      .settings = direction,
      .scales = {click_gain(speed, 0, direction), click_gain(speed, 1, direction)},
  };
  haptics_->service().run_loop->run([this, click, speed] {
    Writer reply({});
    if (HMX_service_call(haptics_, kPlayDetent, bytes_of(click), reply) != IoStatus::ok) return;
    trace(TraceEvent::clicked, click.id, speed, click.scales[0], click.scales[1]);
    run_loop->run([this, click] { last_click_ = click; });
  });
}

u32 CVLDetent::click_gain(u32 speed, u32 channel, Direction direction) const {
  const auto& [slope, base, low, high] = curves_[channel][direction];
  const u32 counted = std::min(speed, high), beyond = counted > low ? counted - low : 0;
  constexpr float kMax = 32767;
  return static_cast<u32>(to_q16(std::min(std::max(0.0f, base + slope * static_cast<float>(beyond)), kMax)));
}

namespace {
constinit CVLDetent detent;
}  // namespace

SERVICE(sensing_detent, detent);
