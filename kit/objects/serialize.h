// Writes objects in the format for the host, see property_format.h.
//
//   auto output = ZLKSerialize::binarySerializer();
//   if (object.serialize(output)) send(output.bytes());
#pragma once
#include <functional>
#include <vector>

#include "kit/objects/collections.h"
#include "kit/objects/property_format.h"

class ZLKLogPrinter;

class ZLKSerialize {
 public:
  enum Option : u32 {
    // An object that can't be written is replaced by a text; otherwise everything fails.
    kAllowPlaceholders = 1,
    kRequireTextKeys = 2,  // dictionaries must have text keys, otherwise everything fails
    kReferences = 4,       // an object that occurs several times is written once
  };
  // Limits the output, because the host can create a few objects that contain each other so often that writing them
  // would take forever.
  static constexpr std::size_t kMaxSize = 1 << 20;

  // Writes to a buffer that grows as needed.
  static ZLKSerialize binarySerializer(std::size_t capacity = 0, u32 options = 0);
  // Writes to the given buffer. Fails if the buffer is too small.
  static ZLKSerialize binarySerializerWithBuffer(std::span<std::byte> buffer, u32 options = 0);
  static ZLKLogPrinter logPrinter(u32 options = 0);  // see log_printer.h
  ZLKSerialize(const ZLKSerialize&) = delete;
  virtual ~ZLKSerialize() = default;

  virtual bool addObject(ZLKObject& object);
  std::span<const std::byte> bytes() const { return {buffer_ ? buffer_ : own_.data(), length_}; }

 protected:
  explicit ZLKSerialize(u32 options, std::size_t capacity = 0) : options_(options) { own_.reserve(capacity); }
  const u32 options_;

 private:
  ZLKSerialize(u32 options, std::span<std::byte> buffer)
      : options_(options), buffer_(buffer.data()), limit_(buffer.size()) {}

  bool append(std::span<const std::byte> data);  // returns false after the limit was exceeded
  bool write(ZLKObject& object);
  bool write_key(ZLKObject& key);
  bool write_member(ZLKObject& object, bool is_last);
  bool write_placeholder(const ZLKObject& object);
  bool write_tag(PropertyType type, std::size_t size, std::span<const std::byte> data = {});

  std::byte* const buffer_ = nullptr;  // a buffer of the caller, or null
  std::vector<std::byte> own_;
  std::size_t length_ = 0;
  const std::size_t limit_ = kMaxSize;
  bool is_full_ = false;
  std::vector<Ref<ZLKObject>> written_;  // all objects written so far, for kReferences
  bool is_last_ = false;                 // whether the next object completes its collection
};

// An object that calculates its content when the host reads it
class ZLKSerializer : public ZLKObject {
  KIT_CLASS(ZLKSerializer, ZLKObject);

 public:
  using Callback = std::function<bool(ZLKSerialize& output)>;
  explicit ZLKSerializer(Callback callback) : callback_(std::move(callback)) {}
  static Ref<ZLKSerializer> withCallback(Callback callback) {
    return make<ZLKSerializer>(std::move(callback));
  }

  bool serialize(ZLKSerialize& output) override { return callback_(output); }

 private:
  const Callback callback_;
};
