// The host's numbered parameters, and what happens when nobody uses the display any more.
#include "display/framebuffer/gexpo.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

namespace {
constexpr u32 kAnyCount = ~0u;

struct Parameter {
  u32 id, count;
  u64 most = ~u64{0};  // of its first value
};
constexpr Parameter kParameters[] = {{0, 4},  {1, 1},  {2, 1},  {3, 1},           {4, 1, 100}, {5, 0},
                                     {6, 1},  {7, 1},  {9, 0},  {10, kAnyCount},  {12, 0},     {13, 0},
                                     {14, 1}, {15, 1}, {16, 1}, {100, kAnyCount}, {101, 1}};
constexpr u32 kEdrScale = 6, kSwapBegin = 9, kWithArgument = 10;
}  // namespace

GXVStatus Gexpo::set_parameter(u32 id, std::span<const u64> values) {
  const TracedScope traced(0x3180'01CD, id);
  for (const Parameter& parameter : kParameters) {
    if (parameter.id != id) continue;
    if (parameter.count != kAnyCount && values.size() != parameter.count) return GXV_INVALID;
    if (!values.empty() && values[0] > parameter.most) return GXV_INVALID;
    if (id == kEdrScale) return set_edr_scale(static_cast<u32>(values[0]));
    if (id == kSwapBegin) return swap_begin_gated(), GXV_OK;
    if (id == kWithArgument) {
      if (values.empty() || values.size() > 2) return GXV_INVALID;
      const bool takes_argument = values[0] == 2 || values[0] == 3;
      const u64 given[] = {values[0], takes_argument && values.size() == 2 ? values[1] : 0};
      return parameter_changed(id, given);
    }
    return parameter_changed(id, values);
  }
  return GXV_INVALID;
}

GXVStatus Gexpo::set_edr_scale(u32 value) {
  constexpr float kOne = 0x1'0000;
  if (!switches_.scales_for_edr) return GXV_UNSUPPORTED;
  if (value) edr_scale_ = static_cast<float>(static_cast<s32>(value)) / kOne;
  apply_edr_scale(value, value ? edr_scale_ : 0);
  return GXV_OK;
}

GXVStatus Gexpo::set_power_state_gated(u64 value, bool is_display_state, Out<u32> power_level) {
  DisplayStateRequest request;
  (is_display_state ? request.enabled : request.powered) = static_cast<u32>(value);
  if (is_display_state && !value) switches_.lights_up = false;
  const GXVStatus status = set_display_state_gated(request);
  if (power_level.to) *power_level.to = power_level_;
  return status;
}

// Whether the firmware's own picture has been shown.
bool Gexpo::show_and_wait(u32 intent) {
  constexpr u32 kUntilOver = 1;
  if (submit_internal_swap(intent) != GXV_OK) return true;  // there is none to wait for
  const GXVStatus status = wait_for_swap(false, swap_queue_.last_swap_id(), kUntilOver, 0);
  if (status != GXV_OK)
    log_error("%s: something really bad happened (%d)...bailing out\n", __func__, __LINE__);
  return status == GXV_OK;
}

// Blanks the display and then shows the default picture. Whether that is done.
bool Gexpo::disp_has_no_clients_gated() {
  const auto set_power_level = [&](u32 level) {
    if (has_fixed_rate) static_cast<void>(set_display_state_gated({.powered = level}));
  };
  if (is_stopping_ || !display_state_) return false;
  set_power_level(1);
  if (keeps_on_screen_ || call_host(driver_calls::stays_lit)) return false;
  const bool can_blank = !never_blanks && has_controller_power() && can_blank_display();
  if (can_blank && !show_and_wait(kShowSecondDefault)) {
    set_power_level(0);
    return false;
  }
  call_host(driver_calls::no_clients_step);
  call_host(driver_calls::blanked);
  return !can_blank || show_and_wait(kShowDefault);
}

void Gexpo::disp_has_no_clients(Out<u32> power_level) {
  const bool is_done = disp_has_no_clients_gated();
  if (power_level.to) *power_level.to = power_level_;
  if (is_done) call_host(driver_calls::no_clients_handled, 1);
}
