// Settings that the host reads and changes by their number while the pipe is running. The object that a setting belongs
// to has it as a member, and is notified of changes:
//
//   Property<RuntimeProperty::enableDither> is_enabled_{pipe.properties, *this, true};
//   ... if (is_enabled_) ...
//
// All changes are made in the gate of the framebuffer.
#pragma once
#include <array>
#include <type_traits>
#include <vector>

#include "display/protocol/status.h"

namespace GXV {

enum class RuntimeProperty : u8 {
#define PROPERTY(identifier, ...) identifier,
#include "display/registry/runtime_properties.inc"
#undef PROPERTY
};
constexpr u32 kRuntimePropertyCount = 154;

// IOFixed: a number with 16 fractional bits.
enum class RuntimePropertyType : u8 { boolean, uint32, IOFixed };

struct RuntimePropertyRecord {
  RuntimePropertyType type;
  const char* name;
  const char* boot_argument;
};
extern const RuntimePropertyRecord runtime_properties[kRuntimePropertyCount];

constexpr RuntimePropertyType getRuntimePropertyType(RuntimeProperty id) {
  constexpr RuntimePropertyType kTypes[] = {
#define PROPERTY(identifier, type, ...) RuntimePropertyType::type,
#include "display/registry/runtime_properties.inc"
#undef PROPERTY
  };
  static_assert(std::size(kTypes) == kRuntimePropertyCount);
  return kTypes[static_cast<u32>(id)];
}
inline const char* getRuntimePropertyName(RuntimeProperty id) {
  return runtime_properties[static_cast<u32>(id)].name;
}
const char* getRuntimePropertyName(u32 id);  // accepts any number; its upper 24 bits are ignored

class PropertyOwner {
 public:
  // Called when the property is set. `is_new` is false if the value stays the same. If this function returns an error,
  // the old value is restored.
  virtual GXVStatus on_property_changed(RuntimeProperty id, bool is_new) = 0;

 protected:
  ~PropertyOwner() = default;
};

// An object that is notified when properties of other objects change.
class PropertyListener {
 public:
  // Called after each attempt to change the value, even if the property's owner has refused the change.
  virtual void on_property_set(RuntimeProperty id) = 0;

 protected:
  ~PropertyListener() = default;

 private:
  friend class PropMgr;
  PropertyListener* next_ = nullptr;
};

struct PropertyValue {
  RuntimeProperty id;
  PropertyOwner* owner;  // notified of changes; may be null
  u32 value;
  PropertyListener* listeners = nullptr;
};

class PropMgr {
 public:
  void addProp(PropertyValue& property);  // does nothing if the property already exists
  void add_listener(RuntimeProperty id, PropertyListener& listener);

  // Returns GXV_UNSUPPORTED if there is no such property.
  template <RuntimePropertyType type>
  GXVStatus setProp(u32 id, u32 value) {
    return set(id, value, type);
  }
  GXVStatus set(RuntimeProperty id, u32 value) {
    return set(static_cast<u32>(id), value, getRuntimePropertyType(id));
  }
  GXVStatus setProp(u32 id, u32 value);  // sets a property of any type
  GXVStatus set_boolean(u32 id, bool value) { return setProp<RuntimePropertyType::boolean>(id, value); }
  GXVStatus set_uint32(u32 id, u32 value) { return setProp<RuntimePropertyType::uint32>(id, value); }
  GXVStatus set_fixed_point(u32 id, u32 value) { return setProp<RuntimePropertyType::IOFixed>(id, value); }

  template <RuntimePropertyType type>
  u32 getVal(u32 id) const {  // returns 0 if there is no such property
    return get(id, type);
  }
  bool get_boolean(u32 id) const { return getVal<RuntimePropertyType::boolean>(id); }
  u32 get_uint32(u32 id) const { return getVal<RuntimePropertyType::uint32>(id); }
  u32 get_fixed_point(u32 id) const { return getVal<RuntimePropertyType::IOFixed>(id); }
  // Reads a property of any type; returns false if there is no such property.
  bool read(u32 id, u32* value) const;
  u32 get(RuntimeProperty id) const { return get(static_cast<u32>(id), getRuntimePropertyType(id)); }

  // Notifies the host of a change. When the host's driver starts, `publish_all` sends it all properties.
  void propertyChanged(const PropertyValue& property);
  // Returns whether changes are held back, because the host is asleep and must not be woken.
  bool (*holds_changes)() = [] { return false; };
  void publish_all();
  void flush();

 private:
  GXVStatus set(u32 id, u32 value, RuntimePropertyType type);
  u32 get(u32 id, RuntimePropertyType type) const;
  PropertyValue* find(u32 id) const;
  GXVStatus change_value(PropertyValue& property, u32 value);
  void recordPending(const PropertyValue& property);

  std::array<PropertyValue*, kRuntimePropertyCount> properties_{};
  // Properties whose changes the host has not received yet, in the order of their first change.
  std::vector<const PropertyValue*> pending_;
};

template <RuntimeProperty number>
class Property : PropertyValue {
  static constexpr RuntimePropertyType kPropertyType = getRuntimePropertyType(number);

 public:
  using Value = std::conditional_t<kPropertyType == RuntimePropertyType::boolean, bool, u32>;

  Property(PropMgr& manager, PropertyOwner& owner, Value value) : PropertyValue{number, &owner, value} {
    manager.addProp(*this);
  }
  Property(PropMgr& manager, Value value) : PropertyValue{number, nullptr, value} { manager.addProp(*this); }
  Property(const Property&) = delete;

  operator Value() const { return static_cast<Value>(value); }
  void reset(Value to) { value = to; }  // changes the value without notifying the host or any listener
  void set_and_notify_host(PropMgr& manager, Value to) {  // changes the value and notifies the host
    value = to;
    manager.propertyChanged(*this);
  }
};

}  // namespace GXV
