#include "display/registry/runtime_properties.h"

#include <algorithm>
#include <utility>

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

namespace GXV {

constexpr RuntimePropertyRecord runtime_properties[kRuntimePropertyCount] = {
#define PROPERTY(identifier, type, name, boot_argument) {RuntimePropertyType::type, name, boot_argument},
#include "display/registry/runtime_properties.inc"
#undef PROPERTY
};

const char* getRuntimePropertyName(u32 id) {
  id &= 0xFF;
  return id < kRuntimePropertyCount ? runtime_properties[id].name : "RuntimeProperty::UNKNOWN";
}

PropertyValue* PropMgr::find(u32 id) const {
  id &= 0xFF;  // the upper bits of the number are ignored
  return id < properties_.size() ? properties_[id] : nullptr;
}

void PropMgr::addProp(PropertyValue& property) {
  PropertyValue*& place = properties_[static_cast<u32>(property.id)];
  if (place) {
    log_error("GXV %s: [WARNING] property %s is multiply instanced (ignoring new instance).\n", __func__,
              getRuntimePropertyName(property.id));
    return;
  }
  place = &property;
  propertyChanged(property);
}

void PropMgr::add_listener(RuntimeProperty id, PropertyListener& listener) {
  if (PropertyValue* const property = find(static_cast<u32>(id)))
    listener.next_ = std::exchange(property->listeners, &listener);
}

GXVStatus PropMgr::set(u32 id, u32 value, RuntimePropertyType type) {
  PropertyValue* const property = find(id);
  if (!property) return GXV_UNSUPPORTED;
  if (getRuntimePropertyType(property->id) != type) {
    log_error("%s: WARNING - type mismatch on %s\n", __func__, getRuntimePropertyName(property->id));
    return GXV_ERROR;
  }
  return change_value(*property, type == RuntimePropertyType::boolean ? value != 0 : value);
}

GXVStatus PropMgr::setProp(u32 id, u32 value) {
  const PropertyValue* const property = find(id);
  if (property) return set(id, value, getRuntimePropertyType(property->id));
  log_error("property not found: %s\n", getRuntimePropertyName(id));
  return GXV_INVALID;
}

GXVStatus PropMgr::change_value(PropertyValue& property, u32 value) {
  const u32 before = std::exchange(property.value, value);
  const GXVStatus status =
      property.owner ? property.owner->on_property_changed(property.id, value != before) : GXV_OK;
  if (status != GXV_OK) property.value = before;
  if (value != before)
    for (PropertyListener* each = property.listeners; each; each = each->next_)
      each->on_property_set(property.id);
  if (status == GXV_OK) propertyChanged(property);
  return status;
}

bool PropMgr::read(u32 id, u32* value) const {
  const PropertyValue* const property = find(id);
  if (property) *value = property->value;
  return property;
}

u32 PropMgr::get(u32 id, RuntimePropertyType type) const {
  const PropertyValue* const property = find(id);
  if (!property) return 0;
  if (getRuntimePropertyType(property->id) == type) return property->value;
  log_error("%s: WARNING - type mismatch on %s\n", __func__, getRuntimePropertyName(property->id));
  return 0;
}

void PropMgr::propertyChanged(const PropertyValue& property) {
  if (link_calls_allowed && !holds_changes()) {
    call_host(driver_calls::property_changed, static_cast<u32>(property.id), property.value);
    return;
  }
  recordPending(property);
}

void PropMgr::recordPending(const PropertyValue& property) {
  if (!std::ranges::count(pending_, &property)) pending_.push_back(&property);
}

void PropMgr::publish_all() {
  for (const PropertyValue* const property : properties_)
    if (property) recordPending(*property);
  flush();
}

void PropMgr::flush() {
  for (const PropertyValue* const property : std::exchange(pending_, {})) propertyChanged(*property);
}

}  // namespace GXV
