#include "hub/audio/drivers/component.h"

#include <algorithm>
#include <utility>

#include "hub/audio/drivers/in_order.h"

constinit _ksq_lock audio_drivers_lock;

static constinit Component* last_component = nullptr;

IoStatus Component::init() {
  const LockGuard guard(audio_drivers_lock);
  next_ = std::exchange(last_component, this);
  return perform_init();
}

IoStatus Component::getComponent(u32 id, u32 type, Component*& found) {
  found = last_component;
  if (!found) return IoStatus::not_attached;
  while (found && (found->id_ != id || found->type_ != type)) found = found->next_;
  return found ? IoStatus::ok : IoStatus::not_found;
}
Component* Component::getComponent(u32 id, u32 type) {
  Component* found = nullptr;
  ignore(getComponent(id, type, found));
  return found;
}

bool Component::isValidConfig(Bytes configuration) const {
  const LockGuard guard(audio_drivers_lock);
  return configuration.data() && configuration.size() <= stored_configuration().size() &&
         accepts_configuration(configuration);
}

bool Component::isConfigMatch(Bytes configuration) const {
  const LockGuard guard(audio_drivers_lock);
  return configuration.data() && configuration.size() <= stored_configuration().size() &&
         matches_configuration(configuration);
}
bool Component::matches_configuration(Bytes configuration) const {
  return std::ranges::equal(configuration, stored_configuration().first(configuration.size()));
}

IoStatus Component::setConfig(Bytes data) {
  const LockGuard guard(audio_drivers_lock);
  if (isConfigSet()) return isConfigMatch(data) ? IoStatus::ok : IoStatus::bad_argument;
  if (!isValidConfig(data)) return IoStatus::bad_argument;
  std::ranges::copy(data, configuration().begin());
  state_ = State::configuration_stored;
  return IoStatus::ok;
}

// A component with a valid built-in configuration can be configured without setConfig().
IoStatus Component::configure() {
  const LockGuard guard(audio_drivers_lock);
  if (state_ == State::configured) return IoStatus::ok;
  if (!isConfigSet() && !isValidConfig(stored_configuration())) return IoStatus::bad_argument;
  const IoStatus status = perform_configure();
  if (status == IoStatus::ok) state_ = State::configured;
  return status;
}

IoStatus Component::deConfigure() {
  const LockGuard guard(audio_drivers_lock);
  if (state_ != State::configured) return IoStatus::unsupported;
  const IoStatus status = perform_deconfigure();
  if (status == IoStatus::ok) state_ = State::configuration_stored;
  return status;
}

IoStatus Component::clearConfig() {
  const LockGuard guard(audio_drivers_lock);
  if (!isConfigSet()) return IoStatus::unsupported;
  if (state_ == State::configured)
    if (const IoStatus status = deConfigure(); status != IoStatus::ok) return status;
  const IoStatus status = perform_clear_config();
  if (status == IoStatus::ok) state_ = State::unconfigured;
  return status;
}

IoStatus Component::reconfigure(Bytes configuration) {
  const LockGuard guard(audio_drivers_lock);
  IoStatus status = isConfigSet() ? clearConfig() : IoStatus::ok;
  if (status == IoStatus::ok) status = setConfig(configuration);
  return status == IoStatus::ok ? configure() : status;
}

IoStatus Component::enable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  if (is_reference_counted())
    return users_.modifyRefCountAndCb(on, [this](bool on) { return perform_enable(on); });
  const IoStatus status = perform_enable(on);
  if (status == IoStatus::ok) users_ = UserCount(on);
  return status;
}

IoStatus Component::reset() {
  const LockGuard guard(audio_drivers_lock);
  return perform_reset();
}

IoStatus Component::powerEnable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  return power_users_.modifyRefCountAndCb(on, [this](bool on) { return set_hardware_powered(on); });
}

IoStatus Component::apply_or_clear_configuration(bool on, Bytes configuration) {
  const LockGuard guard(audio_drivers_lock);
  if (!on) return isEnabled() || !isConfigSet() ? IoStatus::ok : clearConfig();
  const bool is_first = !isConfigSet();
  IoStatus status = setConfig(configuration);
  if (status == IoStatus::ok) status = configure();
  if (status != IoStatus::ok && is_first && isConfigSet()) ignore(clearConfig());
  return status;
}

IoStatus Component::configure_and_enable(bool on, Bytes configuration) {
  return switch_parts_in_order(2, on, [&](u64 step, bool on) {
    return step ? enable(on) : apply_or_clear_configuration(on, configuration);
  });
}

IoStatus Component::combinedEnable(bool on, Bytes configuration) {
  return switch_parts_in_order(2, on, [&](u64 step, bool on) {
    return step ? configure_and_enable(on, configuration) : powerEnable(on);
  });
}
