#include "display/ambient_light/auto_service.h"

#include <algorithm>

#include "common/bytes.h"
#include "common/reader.h"
#include "display/brightness/log.h"
#include "display/service/requests.h"
#include "kit/services/driver.h"

namespace {
constexpr std::size_t kActiveCurveIndex = 1;

BrightnessCurve read_curve(const LTQ::CurveRecord& record) {
  BrightnessCurve curve{};
  curve.count = record.count;
  std::transform(record.lux, record.lux + record.count, curve.lux.begin(), LTQ::fixed_to_float);
  std::transform(record.nits, record.nits + record.count, curve.nits.begin(), LTQ::fixed_to_float);
  return curve;
}
}  // namespace

bool LTQAutoService::start(ZLKService* provider) {
  ZLKService::start(provider);
  registerService();
  return true;
}

bool LTQAutoService::respondsToCommand(LTQ::CommandType command) const {
  const bool is_sample = command == LTQ::kLTQCommandHostALSSample || command == LTQ::kLTQCommandBEVALSSample;
  return is_sample || (command >= LTQ::kLTQCommandDump && command <= LTQ::kLTQCommandCurveParams);
}

Ref<ZLKObject> LTQAutoService::handleCommand(LTQ::CommandType command, LTQ::RawData payload) {
  switch (command) {
    case LTQ::kLTQCommandDump:
      return ZLKDictionary::withObjects(
          {{ZLKString::withCStringNoCopy("testKey"), ZLKString::withCStringNoCopy("testValue")}});
    case LTQ::kLTQCommandSetCurrentNits: set_brightness_nits(payload, false); return nullptr;
    case LTQ::kLTQCommandSetTargetNits: set_brightness_nits(payload, true); return nullptr;
    case LTQ::kLTQCommandAOTState:
      if (const auto state = read_payload<u32>(payload)) {
        aot_state_ = *state;
        ltq_log(kLtqEvents, "%s received AOTSTate command: %d", __func__, *state);
      } else {
        zlk_log(kLogErrors, "ERROR malformed message for aot state, ignoring...");
      }
      return nullptr;
    case LTQ::kLTQCommandCurveParams: set_brightness_curves(payload); return nullptr;
    default: return LTQService::handleCommand(command, payload);
  }
}

void LTQAutoService::set_brightness_nits(LTQ::RawData payload, bool is_target) {
  const auto fixed = read_payload<s32>(payload);
  if (!fixed) {
    zlk_log(kLogErrors, "Got malformed debug message to set %s nits. Ignoring",
            is_target ? "target" : "current");
    return;
  }
  const float nits = LTQ::fixed_to_float(*fixed);
  if (!is_target) {
    ignix_request(bytes_of(DisplayBrightnessRequest{.nits = nits}));
    return;
  }
  const LockGuard lock(lock_);
  target_nits_ = nits;
}

// Replaces the brightness curves by those in the payload. Ignores an incomplete curve at the end, and keeps all old
// curves if a new one has too many points.
void LTQAutoService::set_brightness_curves(LTQ::RawData payload) {
  if (payload.size() < sizeof(LTQ::CurveRecord)) {
    log_malformed_payload(sizeof(LTQ::CurveRecord), payload.size());
    return;
  }
  const std::size_t count = std::min(payload.size() / sizeof(LTQ::CurveRecord), std::size(curves_));
  BrightnessCurve curves[std::size(curves_)];
  Reader reader(payload);
  for (std::size_t i = 0; i < count; ++i) {
    const auto record = reader.read<LTQ::CurveRecord>();
    if (record.count > curves[i].lux.size()) {
      zlk_log(kLogErrors, "a brightness curve of %llu points is refused",
              static_cast<unsigned long long>(record.count));
      return;
    }
    curves[i] = read_curve(record);
  }
  const LockGuard lock(lock_);
  std::copy_n(curves, count, curves_);
}

IoStatus LTQAutoService::setLTQProperty(const ZLKObject& key, ZLKObject* value) {
  if (!key.isEqualTo(ZLKString("LTQAOTStateUpdate"))) return IoStatus::ok;
  const auto* const update = _ZLKDynamicCast<ZLKDictionary>(value);
  if (!update) return IoStatus::ok;
  if (const auto* const state = _ZLKDynamicCast<ZLKNumber>(update->getObject("AOTState")))
    aot_state_ = static_cast<u32>(state->getValue());
  return IoStatus::ok;
}

Ref<ZLKObject> LTQAutoService::copyLTQProperty(const ZLKObject& key) {
  ltq_log(kLtqEvents, "%s called for key: %s", __func__, key_to_text(key));
  const LockGuard lock(lock_);
  if (key.isEqualTo(ZLKString("CurrentBrightness")))
    return ZLKNumber::withNumber(static_cast<u64>(static_cast<s64>(requested_display_nits() * 65536)));
  if (key.isEqualTo(ZLKString("AODRampHasFinished"))) return ZLKNumber::withNumber(!is_in_transition_);
  return nullptr;
}

std::optional<LTQRamp> LTQAutoService::evaluate(float lux, bool is_forced) {
  if (aot_state_ != kAlwaysOn) {
    zlk_log(kLogErrors, "NOT in AOT STATE! _state: %d. Returning.", aot_state_);
    return std::nullopt;
  }
  const LockGuard lock(lock_);
  const float previous_lux = std::exchange(lux_, lux);
  target_nits_ = curves_[kActiveCurveIndex].nits_at(lux);
  delayed_.reset();
  if (is_in_transition_) {
    delayed_ = {lux, is_forced};
    return std::nullopt;
  }
  const BrightnessChange change{current_nits(), target_nits_, lux, previous_lux, ramp_end_.has_value()};
  if (!is_forced && !change.is_visible_change()) return std::nullopt;
  ltq_log(kLtqEvents, "Current Lux: %d, Update BRT: %d/1000 to %d/1000, forced:%d\n", static_cast<int>(lux),
          thousandths(current_nits()), thousandths(target_nits_), is_forced);
  const float noticed = brightness_level(target_nits_) - brightness_level(requested_display_nits());
  LTQRamp ramp = make_ramp(ramp_seconds(noticed), "autobrightness ramp");
  ltq_log(kLtqEvents, "Ramp: targetNits = %d/1000, currentNits = %d/1000 duration = %llu (us) freq = %d/1000",
          thousandths(target_nits_), thousandths(change.current_nits),
          static_cast<unsigned long long>(ramp.duration), thousandths(ramp.frequency));
  ramp.step = [this](float, u64 remaining) {
    if (!remaining) reset_ramp();
  };
  return ramp;
}

// The always-on processor reports each change of the light only once, so a sample must not be lost.
std::optional<LTQRamp> LTQAutoService::evaluate_delayed_sample() {
  std::optional<DelayedSample> sample;
  {
    const LockGuard lock(lock_);
    if (!is_in_transition_) std::swap(sample, delayed_);
  }
  return sample ? evaluate(sample->lux, sample->is_forced) : std::nullopt;
}

LTQRamp LTQAutoService::make_transition(float seconds) {
  const LockGuard lock(lock_);
  delayed_.reset();
  LTQRamp ramp = make_ramp(std::max(seconds, 0.0f), "transition ramp");
  ramp.step = [this](float value, u64 remaining) {
    if (!remaining) reset_ramp();
    ltq_log(kLtqEvents, "AGK TransRamp: step update, currentNits: %d/1000, time remaining: %llu (us)........",
            thousandths(value), static_cast<unsigned long long>(remaining));
  };
  is_in_transition_ = true;
  return ramp;
}

void LTQAutoService::reset_ramp() {
  const LockGuard lock(lock_);
  ramp_end_.reset();
  is_in_transition_ = false;
}

bool LTQAutoService::has_automatic_ramp() const {
  const LockGuard lock(lock_);
  return ramp_end_ && !is_in_transition_;
}

float LTQAutoService::current_nits() const { return ramp_end_.value_or(requested_display_nits()); }

LTQRamp LTQAutoService::make_ramp(float seconds, const char* name) {
  const float from = requested_display_nits();
  const u64 duration = static_cast<u64>(seconds * 1'000'000);
  const float frequency =
      ramp_steps_per_second((target_nits_ - from) / (static_cast<float>(duration) / 1'000'000));
  ramp_end_ = target_nits_;
  return {.start = from,
          .end = target_nits_,
          .duration = duration,
          .frequency = frequency,
          .owner = this,
          .name = name,
          .step = {}};
}

namespace {
constinit LTQAutoService auto_service;
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord ltq_auto_driver =
    make_static_driver(auto_service, ServiceId::ltq_auto_brightness, "ltqauto-service", ServiceId::ltq_root);
