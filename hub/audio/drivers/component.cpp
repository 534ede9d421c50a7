#include "hub/audio/drivers/component.h"

#include <algorithm>
#include <utility>

static constinit Component* last_component = nullptr;

IoStatus Component::init() {
  next_ = std::exchange(last_component, this);
  return performInit();
}

IoStatus Component::getComponent(u32 id, u32 type, Component*& found) {
  found = last_component;
  if (!found) return IoStatus::not_attached;
  while (found && (found->id_ != id || found->type_ != type)) found = found->next_;
  return found ? IoStatus::ok : IoStatus::not_found;
}

bool Component::isValidConfig(Bytes configuration) const {
  return configuration.data() && configuration.size() <= kept().size() && accepts(configuration);
}

bool Component::isConfigMatch(Bytes configuration) const {
  return configuration.data() && configuration.size() <= kept().size() &&
         std::ranges::equal(configuration, kept().first(configuration.size()));
}

IoStatus Component::setConfig(Bytes data) {
  if (isConfigSet()) return isConfigMatch(data) ? IoStatus::ok : IoStatus::bad_argument;
  if (!isValidConfig(data)) return IoStatus::bad_argument;
  std::ranges::copy(data, configuration().begin());
  state_ = State::has_configuration;
  return IoStatus::ok;
}

// One that was built with a configuration needs no other.
IoStatus Component::configure() {
  if (state_ == State::configured) return IoStatus::ok;
  if (!isConfigSet() && !isValidConfig(kept())) return IoStatus::bad_argument;
  const IoStatus status = performConfigure();
  if (status == IoStatus::ok) state_ = State::configured;
  return status;
}

IoStatus Component::deConfigure() {
  if (state_ != State::configured) return IoStatus::unsupported;
  const IoStatus status = performDeConfigure();
  if (status == IoStatus::ok) state_ = State::has_configuration;
  return status;
}

IoStatus Component::clearConfig() {
  if (!isConfigSet()) return IoStatus::unsupported;
  if (state_ == State::configured)
    if (const IoStatus status = deConfigure(); status != IoStatus::ok) return status;
  const IoStatus status = performClearConfig();
  if (status == IoStatus::ok) state_ = State::unconfigured;
  return status;
}

IoStatus Component::enable(bool on) {
  const IoStatus status = performEnable(on);
  if (status == IoStatus::ok) is_enabled_ = on;
  return status;
}
