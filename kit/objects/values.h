// Texts, numbers and data as objects
#pragma once
#include <span>

#include "kit/objects/object.h"

class ZLKString : public ZLKObject {
  KIT_CLASS(ZLKString, ZLKObject);

 public:
  constexpr explicit ZLKString(const char* text) : text_(text) {}  // the text must outlive the object
  ~ZLKString() override { delete[] own_; }

  static Ref<ZLKString> withCStringNoCopy(const char* text);
  static Ref<ZLKString> withCString(const char* text);
  static Ref<ZLKString> withCStringLength(const char* text, std::size_t length);  // 0: the whole text

  const char* getCStringNoCopy() const { return text_; }
  std::size_t getLength() const;
  bool isEqualToCString(const char* text) const;
  bool isEqualTo(const ZLKObject& other) const override;

 private:
  const char* text_;
  char* own_ = nullptr;
};

class ZLKNumber : public ZLKObject {
  KIT_CLASS(ZLKNumber, ZLKObject);

 public:
  constexpr explicit ZLKNumber(u64 value) : value_(value) {}
  static Ref<ZLKNumber> withNumber(u64 value) { return make<ZLKNumber>(value); }

  u64 getValue() const { return value_; }
  bool isEqualTo(const ZLKObject& other) const override;

 private:
  u64 value_;
};

// The two booleans. They are numbers that are recognised by their address.
extern ConstantObject<ZLKNumber> zlk_true, zlk_false;
inline ZLKNumber* ZLKTrue() { return &zlk_true; }
inline ZLKNumber* ZLKFalse() { return &zlk_false; }
inline ZLKNumber* zlk_boolean(bool value) { return value ? ZLKTrue() : ZLKFalse(); }

class ZLKData : public ZLKObject {
  KIT_CLASS(ZLKData, ZLKObject);

 public:
  constexpr explicit ZLKData(std::span<const std::byte> bytes)  // the data must outlive the object
      : bytes_(bytes.data()), length_(static_cast<u32>(bytes.size())) {}
  ~ZLKData() override;

  static Ref<ZLKData> withCapacity(u32 capacity);
  static Ref<ZLKData> withBytes(std::span<const std::byte> bytes);
  static Ref<ZLKData> withBytesNoCopy(std::span<const std::byte> bytes) { return make<ZLKData>(bytes); }

  const std::byte* getBytesNoCopy() const { return bytes_; }
  u32 getLength() const { return length_; }
  std::span<const std::byte> bytes() const { return {bytes_, length_}; }
  bool isEqualTo(const ZLKObject& other) const override;

 protected:
  const std::byte* bytes_;
  u32 length_;
  u32 capacity_ = 0;  // size of the memory that belongs to the object
};

// Data that can grow
class ZLKMutableData : public ZLKData {
  KIT_CLASS(ZLKMutableData, ZLKData);

 public:
  explicit ZLKMutableData(u32 capacity);
  static Ref<ZLKMutableData> create() { return make<ZLKMutableData>(64); }
  static Ref<ZLKMutableData> withBytes(std::span<const std::byte> bytes);  // null if memory is exhausted

  u32 ensureCapacity(u64 capacity);  // returns the new capacity; less than `capacity` if memory is exhausted
  // Returns false and changes nothing if the data would be too long.
  [[nodiscard]] bool appendBytes(std::span<const std::byte> bytes);
  [[nodiscard]] bool appendByte(std::byte value) { return appendBytes({&value, 1}); }

  std::span<std::byte> writable_bytes() { return {const_cast<std::byte*>(bytes_), length_}; }

 private:
  const u32 increment_;
};
