#include "kit/objects/unserialize.h"

#include <algorithm>
#include <vector>

#include "common/reader.h"
#include "kit/log.h"
#include "kit/objects/collections.h"
#include "kit/objects/memory.h"
#include "kit/objects/property_format.h"

namespace {
class PropertyReader {
 public:
  PropertyReader(std::span<const std::byte> bytes, bool* lacks_memory)
      : reader_(bytes), lacks_memory_(lacks_memory) {}

  Ref<ZLKObject> read_all() {
    while (reader_.remaining())
      if (!read_object()) return nullptr;
    return root_;
  }

 private:
  // Limits the nesting, because destroying nested objects needs stack space.
  static constexpr std::size_t kMaxDepth = 32;
  // Limits the total number of objects, counting each reference, because comparing or printing a collection visits all
  // of them.
  static constexpr std::size_t kMaxObjects = 1 << 18;

  struct ParsedObject {
    Ref<ZLKObject> object;
    std::size_t depth = 0;         // depth of nested collections, including this one
    std::size_t object_count = 0;  // number of all objects in this collection
  };
  struct UnfinishedCollection {
    std::size_t index;     // index of the collection in `objects_`
    Ref<ZLKObject> key;    // for a dictionary whose next value is still missing
    bool is_full = false;  // whether the last element of the collection has begun
  };

  bool read_object() {
    const PropertyTag tag{reader_.read<u32>()};
    const auto object = make_object(tag);
    if (!object || reader_.failed()) return false;
    if (tag.is_last && root_) {
      if (open_.empty()) return false;
      open_.back().is_full = true;
    }
    if (!open_.empty()) store_object(object);
    if (!root_) root_ = object;
    const bool is_reference = tag.type == kPropertyReference;
    const std::size_t depth = is_reference ? objects_[tag.size].depth : 0;
    const std::size_t object_count = is_reference ? objects_[tag.size].object_count : 0;
    if (!is_reference) objects_.push_back({object});
    const bool has_members = tag.type <= kPropertySet && tag.size;
    if (has_members) open_.push_back({objects_.size() - 1, nullptr});
    if (!update_collection_sizes(depth, object_count + 1)) return false;
    if (!has_members)
      while (!open_.empty() && open_.back().is_full) open_.pop_back();
    return true;
  }

  // Adds an object to the innermost collection. `depth` is the depth of nesting, `object_count` the number of objects.
  // Returns false if a limit is exceeded.
  bool update_collection_sizes(std::size_t depth, std::size_t object_count) {
    for (auto open = open_.rbegin(); open != open_.rend(); ++open) {
      ParsedObject& collection = objects_[open->index];
      collection.depth = std::max(collection.depth, ++depth);
      collection.object_count += object_count;
    }
    return depth <= kMaxDepth && (open_.empty() || objects_[open_[0].index].object_count <= kMaxObjects);
  }

  void store_object(const Ref<ZLKObject>& object) {
    UnfinishedCollection& innermost = open_.back();
    const Ref<ZLKObject>& collection = objects_[innermost.index].object;
    if (auto* const array = _ZLKDynamicCast<ZLKArray>(collection.get()))
      array->setObject(object);
    else if (!innermost.key)
      innermost.key = object;
    else
      static_cast<ZLKDictionary&>(*collection).setObject(std::exchange(innermost.key, nullptr), object);
  }

  Ref<ZLKObject> make_object(PropertyTag tag) {
    // The size is limited by the remaining data, since the sender may have specified any size.
    const bool has_members = tag.type <= kPropertySet;
    const std::size_t members = std::min<std::size_t>(tag.size, reader_.remaining() / sizeof tag);
    const std::size_t own = has_members ? members * sizeof(ZLKDictionary::Entry)
                                        : std::min<std::size_t>(tag.size, reader_.remaining());
    const std::size_t grown = objects_.size() == objects_.capacity() ? 2 * objects_.size() : 0;
    if (!zlk_has_memory_for(own + grown * sizeof(ParsedObject))) {
      *lacks_memory_ = true;
      return nullptr;
    }
    switch (tag.type) {
      case kPropertyDictionary: return ZLKDictionary::withCapacity(members);
      case kPropertyArray:
      case kPropertySet: return ZLKArray::withCapacity(members);
      case kPropertyNumber: return make_number(tag.size);
      case kPropertySymbol: return make_symbol(read_padded_bytes(tag.size));
      case kPropertyString: return make_string(read_padded_bytes(tag.size));
      case kPropertyData: return try_to_copy_data(read_padded_bytes(tag.size), lacks_memory_);
      case kPropertyBoolean: return zlk_boolean(tag.size);
      case kPropertyReference: return referenced_object(tag.size);
    }
    zlk_log(kLogErrors, "Invalid tag:0x%x", tag.word);
    return nullptr;
  }

  Ref<ZLKObject> make_number(u32 bits) {
    const u64 value = reader_.read<u64>();
    const bool is_known = bits == 8 || bits == 16 || bits == 32 || bits == 64;
    return is_known ? ZLKNumber::withNumber(value) : nullptr;
  }

  static Ref<ZLKObject> make_string(std::span<const std::byte> text) {
    if (text.empty()) return ZLKString::withCStringNoCopy("");
    return ZLKString::withCStringLength(reinterpret_cast<const char*>(text.data()), text.size());
  }
  static Ref<ZLKObject> make_symbol(std::span<const std::byte> text) {
    if (text.size() < 2 || text.back() != std::byte{}) return nullptr;
    return make_string(text.first(text.size() - 1));
  }

  // A collection that is still being read can't be referenced, because it would contain itself.
  Ref<ZLKObject> referenced_object(u32 index) const {
    const bool is_open = std::ranges::find(open_, index, &UnfinishedCollection::index) != open_.end();
    if (index < objects_.size() && !is_open) return objects_[index].object;
    zlk_log(kLogErrors, "Invalid object ref:0x%x (stack:0x%zx)", index, objects_.size());
    return nullptr;
  }

  std::span<const std::byte> read_padded_bytes(u32 size) {
    const auto data = reader_.read_bytes(size);
    (void)reader_.read_bytes(std::min<std::size_t>(-size % sizeof(u32), reader_.remaining()));
    return data;
  }

  Reader reader_;
  bool* const lacks_memory_;
  std::vector<UnfinishedCollection> open_;  // from the outermost to the innermost collection
  std::vector<ParsedObject> objects_;       // references in the data contain indices into this list
  Ref<ZLKObject> root_;
};
}  // namespace

Ref<ZLKObject> try_to_copy_data(std::span<const std::byte> bytes, bool* lacks_memory) {
  const Ref<ZLKData> data = zlk_has_memory_for(bytes.size()) ? ZLKData::withBytes(bytes) : nullptr;
  if (data && data->getLength() == bytes.size()) return data;
  *lacks_memory = true;
  return nullptr;
}

Ref<ZLKObject> ZLKUnserializeBinary(std::span<const std::byte> bytes, bool* lacks_memory) {
  bool is_ignored = false;
  Reader reader(bytes);
  const u32 signature = reader.read<u32>();
  if (reader.failed() || (signature & 0xFFFF) != kPropertySignature) {
    zlk_log_error();
    if (reader.failed())
      zlk_log(kLogErrors, "Invalid size:0x%zx", bytes.size());
    else
      zlk_log(kLogErrors, "Invalid signature:0x%x", signature);
    return nullptr;
  }
  return PropertyReader(bytes.subspan(sizeof signature), lacks_memory ? lacks_memory : &is_ignored)
      .read_all();
}
