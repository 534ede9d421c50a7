// Arrays of up to 16 dimensions, of which the first one varies fastest, and an iterator over their elements.
#pragma once
#include "common/types.h"

constexpr u32 kMaxDimensions = 16;

struct sCVrbCmdProgramTensorShapeType {
  u32 rank;
  u32 dimensions[kMaxDimensions];
  u32 strides[kMaxDimensions];  // in bytes
  u32 unused;
};

struct CVrbTensor {
  enum Type : u16 { kUint8 = 0, kUint32 = 2, kInt8 = 4, kFloat = 9 };
  void* data;
  Type type;
  sCVrbCmdProgramTensorShapeType shape;
};

namespace swe {

struct TensorIndex {
  u32 counters[kMaxDimensions];
};

class TensorIterator {
 public:
  TensorIterator(void* data, const sCVrbCmdProgramTensorShapeType& shape);

  void next();
  void set(const TensorIndex& index);
  bool is_at_end() const;
  const TensorIndex& index() const { return index_; }

  template <typename Element>
  Element& element() const {
    return *reinterpret_cast<Element*>(at_);
  }

 private:
  u8 *const base_, *at_;
  const sCVrbCmdProgramTensorShapeType shape_;
  TensorIndex index_{};
};

}  // namespace swe
