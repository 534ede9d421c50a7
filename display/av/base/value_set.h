// A set of permitted values.
#pragma once
#include "kit/objects/collections.h"

class PYXAVValueSet : public ZLKObject {
  KIT_CLASS(PYXAVValueSet, ZLKObject);

 public:
  static Ref<PYXAVValueSet> initWithArray(const ZLKArray& values) { return make<PYXAVValueSet>(values); }
  explicit PYXAVValueSet(const ZLKArray& values) : values_(ZLKArray::withArray(values)) {}

  Ref<ZLKObject> findValue(const ZLKObject& value) const {  // returns an equal value, or null
    for (const auto& each : *values_)
      if (each->isEqualTo(value)) return each;
    return nullptr;
  }
  bool containsValue(const ZLKObject& value) const { return static_cast<bool>(findValue(value)); }

 private:
  const Ref<ZLKArray> values_;
};
