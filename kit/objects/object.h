// Base class of the kit's objects. References are counted, the class can be checked at run time, and the host can read
// the number of objects of each class.
//
//   class Lamp : public ZLKObject {
//     KIT_CLASS(Lamp, ZLKObject);  // "Lamp" is in classes.h
//    public:
//     explicit Lamp(u32 watts);
//   };
//   const Ref<Lamp> lamp = make<Lamp>(40);
//   if (Lamp* const same = _ZLKDynamicCast<Lamp>(object)) ...
#pragma once
#include "kit/objects/classes.h"
#include "kit/objects/counted.h"

class ZLKSerialize;

class ZLKObject : public ReferenceCounted {
 public:
  static ZLKMeta& classTypeName() { return zlk_classes[class_index("ZLKObject")]; }
  virtual ZLKMeta& getMetaClass() const { return classTypeName(); }
  virtual ZLKObject* metaCast(const ZLKMeta& record) { return &record == &classTypeName() ? this : nullptr; }
  virtual bool isEqualTo(const ZLKObject& other) const { return this == &other; }
  virtual bool serialize(ZLKSerialize& output);  // returns false if the object can't be written

  const char* class_name() const { return getMetaClass().name; }

  // Logs an event in the lifecycle of the object: "[class:address] start".
  [[gnu::format(printf, 2, 3)]] void log_lifecycle(const char* format, ...) const;

 private:
  void update_instance_count(bool is_alive) override;  // counts the object in the record of its class
};

#define KIT_CLASS(Class, Base)                                                 \
 public:                                                                       \
  static ZLKMeta& classTypeName() { return zlk_classes[class_index(#Class)]; } \
  ZLKMeta& getMetaClass() const override { return classTypeName(); }           \
  ZLKObject* metaCast(const ZLKMeta& record) override {                        \
    return &record == &classTypeName() ? this : Base::metaCast(record);        \
  }                                                                            \
                                                                               \
 private:                                                                      \
  static_assert(true)

// A constant object that always exists: `constinit ConstantObject<ZLKString> name("name")`. The statistics of its class
// do not include it.
template <typename Kind>
class ConstantObject final : public Kind {
 public:
  template <typename... Arguments>
  constexpr explicit ConstantObject(const Arguments&... arguments) : Kind(arguments...) {
    this->make_permanent();
  }
};

// Returns null if the object has another class.
template <typename Kind>
Kind* _ZLKDynamicCast(ZLKObject* object) {
  return object ? static_cast<Kind*>(object->metaCast(Kind::classTypeName())) : nullptr;
}
template <typename Kind>
const Kind* _ZLKDynamicCast(const ZLKObject* object) {
  return _ZLKDynamicCast<Kind>(const_cast<ZLKObject*>(object));
}
template <typename Kind, typename Any>
Ref<Kind> _ZLKDynamicCast(const Ref<Any>& object) {
  return _ZLKDynamicCast<Kind>(static_cast<ZLKObject*>(object.get()));
}
