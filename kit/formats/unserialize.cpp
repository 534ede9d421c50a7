#include "kit/formats/unserialize.h"

#include <algorithm>
#include <vector>

#include "common/reader.h"
#include "kit/formats/property_format.h"
#include "kit/log.h"
#include "kit/objects/collections.h"

namespace {
class PropertyReader {
 public:
  explicit PropertyReader(std::span<const std::byte> bytes) : reader_(bytes) {}

  Ref<ZLKObject> read_all() {
    while (reader_.left())
      if (!read_object()) return nullptr;
    return root_;
  }

 private:
  // Objects end one within the other, on the stack of whoever drops the last one.
  static constexpr std::size_t kDeepest = 32;

  struct Open {
    Ref<ZLKObject> collection, key;  // the latter of a dictionary whose value is still to come
  };

  bool read_object() {
    const PropertyTag tag{reader_.read<u32>()};
    auto object = object_of(tag);
    if (!object || reader_.failed()) return false;
    if (tag.type != kPropertyReference) known_.push_back(object);
    if (!open_.empty()) place(object);
    if (tag.is_last && root_) {
      if (open_.empty()) return false;
      open_.pop_back();
    }
    if (!root_) root_ = object;
    const bool is_collection = tag.type <= kPropertySet;
    if (is_collection && tag.size) open_.push_back({object, nullptr});
    return open_.size() <= kDeepest;
  }

  void place(const Ref<ZLKObject>& object) {
    Open& innermost = open_.back();
    if (auto* const array = _ZLKDynamicCast<ZLKArray>(innermost.collection.get()))
      array->setObject(object);
    else if (!innermost.key)
      innermost.key = object;
    else
      static_cast<ZLKDictionary&>(*innermost.collection)
          .setObject(std::exchange(innermost.key, nullptr), object);
  }

  Ref<ZLKObject> object_of(PropertyTag tag) {
    // Whatever the sender claims, each member takes a word.
    const std::size_t members = std::min<std::size_t>(tag.size, reader_.left() / sizeof tag);
    switch (tag.type) {
      case kPropertyDictionary: return ZLKDictionary::withCapacity(members);
      case kPropertyArray:
      case kPropertySet: return ZLKArray::withCapacity(members);
      case kPropertyNumber: return number_of(tag.size);
      case kPropertySymbol: return symbol_of(take_padded(tag.size));
      case kPropertyString: return string_of(take_padded(tag.size));
      case kPropertyData: return ZLKData::withBytes(take_padded(tag.size));
      case kPropertyBoolean: return zlk_boolean(tag.size);
      case kPropertyReference: return known_object(tag.size);
    }
    zlk_log(kLogErrors, "Invalid tag:0x%x", tag.word);
    return nullptr;
  }

  Ref<ZLKObject> number_of(u32 bits) {
    const u64 value = reader_.read<u64>();
    const bool is_known = bits == 8 || bits == 16 || bits == 32 || bits == 64;
    return is_known ? ZLKNumber::withNumber(value) : nullptr;
  }

  static Ref<ZLKObject> string_of(std::span<const std::byte> text) {
    if (text.empty()) return ZLKString::withCStringNoCopy("");
    return ZLKString::withCStringLength(reinterpret_cast<const char*>(text.data()), text.size());
  }
  static Ref<ZLKObject> symbol_of(std::span<const std::byte> text) {
    if (text.size() < 2 || text.back() != std::byte{}) return nullptr;
    return string_of(text.first(text.size() - 1));
  }

  // One that is still being read would hold itself.
  Ref<ZLKObject> known_object(u32 index) const {
    const auto is_open = [&](const Open& open) { return open.collection.get() == known_[index].get(); };
    if (index < known_.size() && std::ranges::none_of(open_, is_open)) return known_[index];
    zlk_log(kLogErrors, "Invalid object ref:0x%x (stack:0x%zx)", index, known_.size());
    return nullptr;
  }

  std::span<const std::byte> take_padded(u32 size) {
    const auto data = reader_.take(size);
    (void)reader_.take(std::min<std::size_t>(-size % sizeof(u32), reader_.left()));
    return data;
  }

  Reader reader_;
  std::vector<Open> open_;             // the innermost one is the last
  std::vector<Ref<ZLKObject>> known_;  // in the order of their tags
  Ref<ZLKObject> root_;
};
}  // namespace

Ref<ZLKObject> ZLKUnserializeBinary(std::span<const std::byte> bytes) {
  Reader reader(bytes);
  const u32 signature = reader.read<u32>();
  if (reader.failed()) return zlk_log(kLogErrors, "Invalid size:0x%zx", bytes.size()), nullptr;
  if ((signature & 0xFFFF) != kPropertySignature)
    return zlk_log(kLogErrors, "Invalid signature:0x%x", signature), nullptr;
  return PropertyReader(bytes.subspan(sizeof signature)).read_all();
}
