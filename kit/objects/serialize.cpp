#include "kit/objects/serialize.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/bytes.h"

ZLKSerialize ZLKSerialize::binarySerializer(std::size_t capacity, u32 options) {
  return ZLKSerialize(options, capacity);
}
ZLKSerialize ZLKSerialize::binarySerializerWithBuffer(std::span<std::byte> buffer, u32 options) {
  return ZLKSerialize(options, buffer);
}

bool ZLKSerialize::append(std::span<const std::byte> data) {
  is_full_ |= data.size() > limit_ - length_;
  if (is_full_) return false;
  if (buffer_)
    std::ranges::copy(data, buffer_ + length_);
  else
    own_.insert(own_.end(), data.begin(), data.end());
  length_ += data.size();
  return true;
}

bool ZLKSerialize::addObject(ZLKObject& object) {
  if (length_ == 0) {
    if (!append(bytes_of(kPropertySignature))) return false;
    is_last_ = true;
  }
  return write(object);
}

bool ZLKSerialize::write_tag(PropertyType type, std::size_t size, std::span<const std::byte> data) {
  constexpr std::byte kPadding[3] = {};
  PropertyTag tag;
  tag.type = type;
  tag.size = static_cast<u32>(size);
  tag.is_last = std::exchange(is_last_, false);
  if (!append(bytes_of(tag)) || !append(data)) return false;
  const std::size_t odd = length_ % sizeof tag;
  // The first padding byte contains the number of data bytes in the last word.
  const auto count = std::byte(odd);
  return odd == 0 || (append({&count, 1}) && append(std::span(kPadding).first(3 - odd)));
}

bool ZLKSerialize::write_placeholder(const ZLKObject& object) {
  char text[128];
  std::snprintf(text, sizeof text, "%s is not serializable", object.class_name());
  return ZLKString::withCString(text)->serialize(*this);
}

bool ZLKSerialize::write_member(ZLKObject& object, bool is_last) {
  is_last_ = is_last;
  return object.serialize(*this) || (options_ & kAllowPlaceholders && write_placeholder(object));
}

bool ZLKSerialize::write_key(ZLKObject& key) {
  if (options_ & (kAllowPlaceholders | kRequireTextKeys) && !_ZLKDynamicCast<ZLKString>(&key))
    return options_ & kAllowPlaceholders && write_placeholder(key);
  return write_member(key, false);
}

bool ZLKSerialize::write(ZLKObject& object) {
  if (options_ & kReferences) {
    const auto known = std::ranges::find(written_, &object, [](const auto& other) { return other.get(); });
    if (known != written_.end())
      return write_tag(kPropertyReference, static_cast<std::size_t>(known - written_.begin()));
    written_.push_back(&object);
  }
  if (auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(&object)) {
    if (!write_tag(kPropertyDictionary, dictionary->getCount())) return false;
    std::size_t left = dictionary->getCount();
    for (const auto& [key, value] : *dictionary)
      if (!write_key(*key) || !write_member(*value, --left == 0)) return false;
    return true;
  }
  if (auto* const array = _ZLKDynamicCast<ZLKArray>(&object)) {
    if (!write_tag(kPropertyArray, array->getCount())) return false;
    std::size_t left = array->getCount();
    for (const auto& member : *array)
      if (!write_member(*member, --left == 0)) return false;
    return true;
  }
  if (&object == ZLKTrue() || &object == ZLKFalse()) return write_tag(kPropertyBoolean, &object == ZLKTrue());
  if (auto* const number = _ZLKDynamicCast<ZLKNumber>(&object)) {
    const u64 value = number->getValue();
    return write_tag(kPropertyNumber, 64, bytes_of(value));
  }
  if (auto* const string = _ZLKDynamicCast<ZLKString>(&object)) {
    const std::size_t length = string->getLength();
    return write_tag(kPropertyString, length, std::as_bytes(std::span(string->getCStringNoCopy(), length)));
  }
  if (auto* const data = _ZLKDynamicCast<ZLKData>(&object))
    return write_tag(kPropertyData, data->getLength(), data->bytes());
  if (options_ & kReferences) written_.pop_back();
  return false;
}
