// Settings that the host reads and changes by their number while the pipe runs. Whoever needs one has it as a member, and
// is told when it changes:
//
//   Property<RuntimeProperty::enableDither> is_enabled_{pipe.properties, *this, true};
//   ... if (is_enabled_) ...
//
// Changes happen inside the framebuffer's gate.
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
constexpr u32 kRuntimeProperties = 154;

enum class RuntimePropertyType : u8 {
  boolean,
  uint32,
  IOFixed
};  // a fixed figure has 16 bits behind the point

struct RuntimePropertyRecord {
  RuntimePropertyType type;
  const char* name;
  const char* boot_argument;
};
extern const RuntimePropertyRecord runtime_properties[kRuntimeProperties];

constexpr RuntimePropertyType getRuntimePropertyType(RuntimeProperty id) {
  constexpr RuntimePropertyType kTypes[] = {
#define PROPERTY(identifier, type, ...) RuntimePropertyType::type,
#include "display/registry/runtime_properties.inc"
#undef PROPERTY
  };
  static_assert(std::size(kTypes) == kRuntimeProperties);
  return kTypes[static_cast<u32>(id)];
}
inline const char* getRuntimePropertyName(RuntimeProperty id) {
  return runtime_properties[static_cast<u32>(id)].name;
}

class PropertyOwner {
 public:
  // A refusal restores the old value. Also called if the value is the one that it has already.
  virtual GXVStatus property_changed(RuntimeProperty id, bool is_new) = 0;

 protected:
  ~PropertyOwner() = default;
};

// Whoever else lives on a property.
class PropertyListener {
 public:
  virtual void property_set(RuntimeProperty id) = 0;  // to another value, or its owner has refused that

 protected:
  ~PropertyListener() = default;

 private:
  friend class PropMgr;
  PropertyListener* next_ = nullptr;
};

struct PropertyValue {
  RuntimeProperty id;
  PropertyOwner* owner;  // null: nobody minds
  u32 value;
  PropertyListener* listeners = nullptr;
};

class PropMgr {
 public:
  void addProp(PropertyValue& property);  // one that is there already stays
  void listen(RuntimeProperty id, PropertyListener& listener);

  // GXV_UNSUPPORTED: nobody has the property.
  template <RuntimePropertyType type>
  GXVStatus setProp(u32 id, u32 value) {
    return set(id, value, type);
  }
  GXVStatus set(RuntimeProperty id, u32 value) {
    return set(static_cast<u32>(id), value, getRuntimePropertyType(id));
  }
  GXVStatus setProp(u32 id, u32 value);  // by the property's own type
  GXVStatus set_boolean(u32 id, bool value) { return setProp<RuntimePropertyType::boolean>(id, value); }
  GXVStatus set_uint32(u32 id, u32 value) { return setProp<RuntimePropertyType::uint32>(id, value); }
  GXVStatus set_fixed(u32 id, u32 value) { return setProp<RuntimePropertyType::IOFixed>(id, value); }

  template <RuntimePropertyType type>
  u32 getVal(u32 id) const {  // 0 if nobody has it
    return get(id, type);
  }
  bool get_boolean(u32 id) const { return getVal<RuntimePropertyType::boolean>(id); }
  u32 get_uint32(u32 id) const { return getVal<RuntimePropertyType::uint32>(id); }
  u32 get_fixed(u32 id) const { return getVal<RuntimePropertyType::IOFixed>(id); }
  bool read(u32 id, u32* value) const;  // of any type. False: nobody has it
  u32 get(RuntimeProperty id) const { return get(static_cast<u32>(id), getRuntimePropertyType(id)); }

  // The host hears of every change, and a driver that comes of all properties.
  void propertyChanged(const PropertyValue& property);
  bool (*holds_changes)() = [] { return false; };  // the host sleeps, and is not to be woken up
  void tell_all();
  void flush();

 private:
  GXVStatus set(u32 id, u32 value, RuntimePropertyType type);
  u32 get(u32 id, RuntimePropertyType type) const;
  PropertyValue* find(u32 id) const;
  GXVStatus change(PropertyValue& property, u32 value);
  void recordPending(const PropertyValue& property);

  std::array<PropertyValue*, kRuntimeProperties> properties_{};
  std::vector<const PropertyValue*> pending_;  // the host does not know yet, as they first changed
};

template <RuntimeProperty number>
class Property : PropertyValue {
  static constexpr RuntimePropertyType kType = getRuntimePropertyType(number);

 public:
  using Value = std::conditional_t<kType == RuntimePropertyType::boolean, bool, u32>;

  Property(PropMgr& manager, PropertyOwner& owner, Value value) : PropertyValue{number, &owner, value} {
    manager.addProp(*this);
  }
  Property(PropMgr& manager, Value value) : PropertyValue{number, nullptr, value} { manager.addProp(*this); }
  Property(const Property&) = delete;

  operator Value() const { return static_cast<Value>(value); }
  void reset(Value to) { value = to; }             // tells nobody
  void set_by_owner(PropMgr& manager, Value to) {  // and tells the host
    value = to;
    manager.propertyChanged(*this);
  }
};

}  // namespace GXV
