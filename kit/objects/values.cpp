#include "kit/objects/values.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "kit/log.h"
#include "kit/objects/memory.h"

constinit ConstantObject<ZLKNumber> zlk_true(1), zlk_false(0);

Ref<ZLKString> ZLKString::withCStringNoCopy(const char* text) {
  ZLK_ASSERT(text, "cStr");
  return make<ZLKString>(text);
}

Ref<ZLKString> ZLKString::withCString(const char* text) { return withCStringLength(text, 0); }

Ref<ZLKString> ZLKString::withCStringLength(const char* text, std::size_t length) {
  ZLK_ASSERT(text, "cStr");
  if (length == 0) length = std::strlen(text);
  char* const copy = new char[length + 1];
  std::memcpy(copy, text, length);
  copy[length] = 0;
  auto string = make<ZLKString>(copy);
  string->own_ = copy;
  return string;
}

std::size_t ZLKString::getLength() const { return std::strlen(text_); }
bool ZLKString::isEqualToCString(const char* text) const { return std::strcmp(text_, text) == 0; }
bool ZLKString::isEqualTo(const ZLKObject& other) const {
  const auto* const string = _ZLKDynamicCast<ZLKString>(&other);
  return string && isEqualToCString(string->text_);
}

bool ZLKNumber::isEqualTo(const ZLKObject& other) const {
  const auto* const number = _ZLKDynamicCast<ZLKNumber>(&other);
  return number && number->value_ == value_;
}

ZLKData::~ZLKData() {
  if (capacity_) std::free(const_cast<std::byte*>(bytes_));
}

Ref<ZLKData> ZLKData::withCapacity(u32 capacity) {
  auto data = make<ZLKData>(std::span<const std::byte>());
  if (!capacity) return data;
  data->bytes_ = static_cast<std::byte*>(std::malloc(capacity));
  if (data->bytes_) data->capacity_ = capacity;
  return data;
}

Ref<ZLKData> ZLKData::withBytes(std::span<const std::byte> bytes) {
  auto data = withCapacity(static_cast<u32>(bytes.size()));
  if (!data->capacity_) return data;
  std::ranges::copy(bytes, const_cast<std::byte*>(data->bytes_));
  data->length_ = data->capacity_;
  return data;
}

bool ZLKData::isEqualTo(const ZLKObject& other) const {
  const auto* const data = _ZLKDynamicCast<ZLKData>(&other);
  return data && std::ranges::equal(bytes(), data->bytes());
}

ZLKMutableData::ZLKMutableData(u32 capacity) : ZLKData({}), increment_(std::max(capacity, 16u)) {
  ensureCapacity(capacity);
}

u32 ZLKMutableData::ensureCapacity(u64 capacity) {
  if (capacity <= capacity_) return capacity_;
  const u64 rounded = (capacity + increment_ - 1) / increment_ * increment_;
  if (rounded > std::numeric_limits<u32>::max()) return capacity_;
  if (void* const larger = std::realloc(const_cast<std::byte*>(bytes_), rounded)) {
    bytes_ = static_cast<std::byte*>(larger);
    capacity_ = static_cast<u32>(rounded);
  }
  return capacity_;
}

Ref<ZLKMutableData> ZLKMutableData::withBytes(std::span<const std::byte> bytes) {
  auto data = zlk_has_memory_for(bytes.size()) ? create() : nullptr;
  return data && data->appendBytes(bytes) ? data : nullptr;
}

bool ZLKMutableData::appendBytes(std::span<const std::byte> bytes) {
  const u64 length = length_ + bytes.size();
  if (ensureCapacity(length) < length) return false;
  std::ranges::copy(bytes, const_cast<std::byte*>(bytes_) + length_);
  length_ = static_cast<u32>(length);
  return true;
}
