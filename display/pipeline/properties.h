// Settings that the host reads and changes by their number while the pipe runs. Whoever needs one has it as a member,
// and is told when it changes:
//
//   Property<bool> is_enabled_{pipe.properties, *this, 21, true};
//   ... if (is_enabled_) ...
#pragma once
#include <array>
#include <type_traits>

#include "display/protocol/status.h"

namespace GXV {

struct RuntimeProperty;

class PropertyOwner {
 public:
  // A refusal restores the old value.
  virtual GXVStatus property_changed(const RuntimeProperty& property) = 0;

 protected:
  ~PropertyOwner() = default;
};

enum class PropertyType : u8 { boolean, uint32, fixed };  // fixed: 16.16

struct RuntimeProperty {
  u32 id, value;
  PropertyType type;
  PropertyOwner& owner;
};

// Changes happen inside the framebuffer's gate.
class PropMgr {
 public:
  void addProp(RuntimeProperty& property) { properties_[property.id] = &property; }
  GXVStatus set_boolean(u32 id, bool value) { return setProp(id, PropertyType::boolean, value); }
  GXVStatus set_uint32(u32 id, u32 value) { return setProp(id, PropertyType::uint32, value); }
  bool get_boolean(u32 id) const { return getVal(id, PropertyType::boolean); }
  u32 get_uint32(u32 id) const { return getVal(id, PropertyType::uint32); }

 private:
  GXVStatus setProp(u32 id, PropertyType type, u32 value);
  u32 getVal(u32 id, PropertyType type) const;
  RuntimeProperty* find(u32 id) const;

  std::array<RuntimeProperty*, 154> properties_{};
};

template <typename T>
class Property : RuntimeProperty {
 public:
  Property(PropMgr& manager, PropertyOwner& owner, u32 id, T value)
      : RuntimeProperty{id, value, std::is_same_v<T, bool> ? PropertyType::boolean : PropertyType::uint32,
                        owner} {
    manager.addProp(*this);
  }
  Property(const Property&) = delete;

  operator T() const { return static_cast<T>(value); }
  void reset(T to) { value = to; }  // tells nobody
};

}  // namespace GXV
