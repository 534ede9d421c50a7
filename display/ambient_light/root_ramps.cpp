// Changes the display's brightness in steps. All running changes (ramps) share one timer, which runs at the highest
// frequency that any of them needs.
#include <cmath>

#include "common/bytes.h"
#include "display/ambient_light/auto_service.h"
#include "display/ambient_light/root_service.h"
#include "display/brightness/log.h"
#include "display/expert/platform_expert.h"
#include "display/service/requests.h"
#include "kit/work/time.h"

void LTQRootService::addRamp(LTQRamp ramp) {
  getWorkloop()->runAction([&] {
    const float frequency = ramp.frequency;
    shown_nits_ = ramp.start;
    ramp.step = [this, apply = std::move(ramp.step)](float nits, u64 remaining) {
      shown_nits_ = std::floor(nits * 65536) / 65536;  // rounded like the display rounds it
      const DisplayBrightnessRequest request{.nits = shown_nits_};
      ignix_request(bytes_of(request));
      apply(nits, remaining);
    };
    ramps_.add(std::move(ramp), pyx_time_now_us());
    if (timer_frequency_ < frequency) start_timer(frequency);
    hold_power(true);
  });
}

void LTQRootService::start_timer(float frequency) {
  if (timer_frequency_ > 0)
    ltq_log(kLtqEvents, "%s: Changing timer frequency from %i/1000 to %i/1000", __func__,
            thousandths(timer_frequency_), thousandths(frequency));
  timer_frequency_ = frequency;
  const u64 period = static_cast<u64>(1'000'000 / frequency);
  ltq_log(kLtqEvents, "(re)starting ramp timer with frequency %i/1000 (period = %llu microseconds)",
          thousandths(frequency), static_cast<unsigned long long>(period));
  timer_->setInterval(period, true);
}

void LTQRootService::step() {
  if (ramps_.is_empty()) {
    ltq_log(kLtqEvents, "Stopping timer...");
    timer_frequency_ = 0;
    timer_->disable();
    return;
  }
  // If another client has changed the brightness since the last step, an automatic ramp ends. A transition that the
  // host has requested continues.
  if (requested_display_nits() != shown_nits_ && auto_service_->has_automatic_ramp()) {
    end_ramps();
    return;
  }
  ramps_.step(pyx_time_now_us());
  if (auto* const service = enabled_auto_service())
    if (auto ramp = service->evaluate_delayed_sample()) addRamp(std::move(*ramp));
  if (ramps_.is_empty()) hold_power(false);
}

void LTQRootService::clearRamps() {
  getWorkloop()->runAction([&] { end_ramps(); });
}

void LTQRootService::end_ramps() {
  ramps_.clear();
  if (auto_service_) auto_service_->reset_ramp();
  hold_power(false);
}

// Holds a single power assertion, regardless of the number of ramps.
void LTQRootService::hold_power(bool hold) {
  if (std::exchange(holds_power_, hold) == hold) return;
  ltq_log(kLtqEvents, "%s: %s PYX power assertion", __func__, hold ? "Holding" : "Releasing");
  LTQ::setPowerAssertion(class_name(), *this, hold);
}

void LTQ::setPowerAssertion(const char* owner, ZLKService& service, bool hold) {
  const IoStatus status = PYXExpert::instance()->requestPowerAssertion(hold, service);
  ltq_log(kLtqEvents, "%s: owner=%s hold=%d response=%s", __func__, owner, hold,
          status == IoStatus::ok ? "success" : "failure");
}
