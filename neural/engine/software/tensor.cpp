#include "neural/engine/software/tensor.h"

#include <algorithm>

#include "neural/framework/objects/logger.h"

namespace swe {

TensorIterator::TensorIterator(void* data, const sCVrbCmdProgramTensorShapeType& shape)
    : base_(static_cast<u8*>(data)), at_(base_), shape_(shape) {
  ZQM_ASSERT_TEXT(shape.rank <= kMaxDimensions, "i < (16)");
}

void TensorIterator::next() {
  const auto& [rank, dimensions, strides, unused] = shape_;
  ++index_.counters[0];
  at_ += strides[0];
  for (u32 i = 0; i + 1 < rank && index_.counters[i] == dimensions[i]; ++i) {
    index_.counters[i] = 0;
    ++index_.counters[i + 1];
    at_ += s64{strides[i + 1]} - s64{dimensions[i]} * strides[i];
  }
}

void TensorIterator::set(const TensorIndex& index) {
  index_ = index;
  u32 offset = 0;
  for (u32 i = 0; i < shape_.rank; ++i) offset += index.counters[i] * shape_.strides[i];
  at_ = base_ + offset;
}

// In an empty tensor, every position is the end.
bool TensorIterator::is_at_end() const {
  const auto* const first = shape_.dimensions;
  return !shape_.rank || index_.counters[shape_.rank - 1] >= first[shape_.rank - 1] ||
         std::find(first, first + shape_.rank, 0u) != first + shape_.rank;
}

}  // namespace swe
