// Writes objects for the host, see property_format.h.
//
//   ZLKSerialize output;
//   if (object.serialize(output)) send(output.bytes());
#pragma once
#include <functional>
#include <vector>

#include "kit/formats/property_format.h"
#include "kit/objects/collections.h"

class ZLKSerialize {
 public:
  enum Option : u32 {
    kPlaceholders = 1,  // an object that cannot be written becomes a text that says so; otherwise all fails
    kTextKeys = 2,      // of dictionaries, or all fails
    kReferences = 4,    // an object is written once
  };
  // The host can make few objects refer to each other so that they would never end.
  static constexpr std::size_t kLongest = 1 << 20;

  explicit ZLKSerialize(u32 options = 0, std::size_t limit = kLongest) : options_(options), limit_(limit) {}
  ZLKSerialize(const ZLKSerialize&) = delete;
  virtual ~ZLKSerialize() = default;

  virtual bool addObject(ZLKObject& object);
  std::span<const std::byte> bytes() const { return bytes_; }
  void reset() {
    bytes_.clear();
    is_full_ = false;
  }

 protected:
  bool append(std::span<const std::byte> data);  // false from the first that goes beyond the limit
  const u32 options_;

 private:
  bool write(ZLKObject& object);
  bool write_key(ZLKObject& key);
  bool write_member(ZLKObject& object, bool is_last);
  bool write_placeholder(const ZLKObject& object);
  bool write_tag(PropertyType type, std::size_t size, std::span<const std::byte> data = {});

  const std::size_t limit_;
  bool is_full_ = false;
  std::vector<std::byte> bytes_;
  std::vector<Ref<ZLKObject>> written_;  // with kReferences
  bool is_last_ = false;                 // the next object, of its collection
};

// An object that writes others: what it tells is made when the host asks for it.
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
