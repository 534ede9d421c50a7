// What all objects of the display image have in common: holders are counted, the class can be asked for, and the host
// sees how many there are of each.
//
//   class Lamp : public ZLKObject {
//     KIT_CLASS(Lamp, ZLKObject);  // "Lamp" is in classes.h
//    public:
//     explicit Lamp(u32 watts);
//   };
//   const Ref<Lamp> lamp = make<Lamp>(40);
//   if (Lamp* const same = _ZLKDynamicCast<Lamp>(object)) ...
//
// Any thread may hold and release.
#pragma once
#include <cstddef>

#include "common/ref.h"
#include "kit/objects/classes.h"

class ZLKSerialize;

class ZLKObject {
 public:
  constexpr ZLKObject() = default;
  virtual ~ZLKObject() = default;
  ZLKObject(const ZLKObject&) = delete;

  static ZLKMeta& classTypeName() { return zlk_classes[class_index("ZLKObject")]; }
  virtual ZLKMeta& getMetaClass() const { return classTypeName(); }
  virtual ZLKObject* metaCast(const ZLKMeta& record) { return &record == &classTypeName() ? this : nullptr; }
  virtual bool isEqualTo(const ZLKObject& other) const { return this == &other; }
  virtual bool serialize(ZLKSerialize& output);  // false: it cannot be written

  const char* class_name() const { return getMetaClass().name; }

  virtual u32 retainRelease(s32 delta);  // gives the count before; the last release deletes the object
  void retain() { retainRelease(1); }
  void release() { retainRelease(-1); }
  u32 holders() const { return holders_; }

  // A line of the log about the object's life, for who wants to follow it: "[class:address] start".
  [[gnu::format(printf, 2, 3)]] void log_life(const char* format, ...) const;

  void count_as_alive();  // in the class's record; `make` does it

 private:
  u32 holders_ = 1;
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

// An object that exists from the start and for ever: `constinit Constant<ZLKString> name("name")`. It is not counted.
template <typename Kind>
class Constant final : public Kind {
 public:
  using Kind::Kind;
  u32 retainRelease(s32) override { return ~0u; }
};

// Null if the object is none of that kind.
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
