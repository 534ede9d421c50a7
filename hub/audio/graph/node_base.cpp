#include "hub/audio/graph/node_base.h"

#include <bit>

#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace node_property {
IoStatus refuse_small_output(u64 offered, u64 needed) {
  HMX_log(kLogAudioError, "dataSize(%d) < size(%d)", static_cast<int>(offered), static_cast<int>(needed));
  return log_node_failure(
      FailureKind::condition,
      "!(mPropertyTable[inProperty].GetPropertyData(outPropertyData, inoutPropertyDataSize) != kSuccess)",
      IoStatus::bad_argument, "getProperty");
}

static IoStatus refuse_invalid_data() {
  return log_node_failure(
      FailureKind::condition,
      "!(mPropertyTable[inProperty].SetPropertyData(inPropertyData, inPropertyDataSize) != kSuccess)",
      IoStatus::bad_argument, "_setProperty");
}
IoStatus refuse_wrong_size(u64 size, u64 expected_size) {
  if (expected_size != sizeof(u32)) return refuse_long_record(size, expected_size);
  HMX_log(kLogAudioError, "kDataType with valuePtr == nullptr");
  return refuse_invalid_data();
}
IoStatus refuse_long_record(u64 size, u64 max_size) {
  HMX_log(kLogAudioError, "dataSize(%zu) > size(%hu)", size, static_cast<u16>(max_size));
  return refuse_invalid_data();
}
static IoStatus refuse_write() {
  HMX_log(kLogAudioError, "this->access != kReadWrite");
  return refuse_invalid_data();
}
}  // namespace node_property

constinit const NodeProperties AudioNodeBase::kProperties{
    .inherited = nullptr,
    .own =
        {
            readable_property<&AudioNodeBase::identifier>(0),
            readable_property<&AudioNodeBase::kind>(1),
            writable_property<&AudioNodeBase::is_attachable_>(2),
            writable_property<&AudioNodeBase::client_>(3),
            readable_property<&AudioNodeBase::property_count>(10),
            // Property 11: the largest number of comparisons in a search for a property. It is the number of
            // properties, because they are in a list and not in a hash table.
            readable_property<&AudioNodeBase::property_count>(11),
            readable_property<&AudioNodeBase::free_custom_property_count>(12),
        },
};

void AudioNodeBase::set_record(const AudioNodeRecord& entry) {
  record = &entry;
  is_attachable_ = entry.attachable;
}

void AudioNodeBase::link_nodes_to_table() {
  for (const AudioNodeId node_id : kAudioNodeIds)
    if (AudioNodeBase* const node = audio_node_record(node_id).node())
      node->set_record(audio_node_record(node_id));
}

void AudioNodeBase::report(const char* operation, IoStatus status) const {
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "Cntl() node '%s' failed in %s, status 0x%x",
            FourCharacterText(record->identifier).text, operation, static_cast<u32>(status));
}

const NodeProperty* AudioNodeBase::find(u32 id) const {
  for (const NodeProperties* table = &properties(); table; table = table->inherited)
    for (const NodeProperty& property : table->own)
      if (property.id == id) return &property;
  return nullptr;
}

u32* AudioNodeBase::find_value(u32 id) const {
  for (CustomPropertyBlock* block = values_; block; block = block->next)
    for (auto& entry : std::span(block->values).first(block->used))
      if (entry.id == id) return &entry.value;
  return nullptr;
}

u32 AudioNodeBase::property_count() const {
  u32 count = 0;
  for (const NodeProperties* table = &properties(); table; table = table->inherited)
    for (const NodeProperty& property : table->own) count += find(property.id) == &property;
  for (const CustomPropertyBlock* block = values_; block; block = block->next) count += block->used;
  return count;
}

// An unknown property reads as 0 until the host has set it.
IoStatus AudioNodeBase::getProperty(u32 id, Writer& out) const {
  if (out.remaining() < sizeof(u32))
    return log_node_failure(FailureKind::condition, "!(*inoutPropertyDataSize < sizeof(uint32_t))",
                            IoStatus::bad_argument);
  if (const NodeProperty* const property = find(id); property && property->get)
    return property->get(*this, out);
  const u32* const value = find_value(id);
  out.write(value ? *value : 0);
  return IoStatus::ok;
}
IoStatus AudioNodeBase::getProperty32(u32 id, u32& value) const {
  std::array<u8, sizeof value> bytes{};
  Writer out(bytes);
  const IoStatus status = getProperty(id, out);
  if (status == IoStatus::ok) value = std::bit_cast<u32>(bytes);
  return status;
}

IoStatus AudioNodeBase::handle_set_property(u32 id, Bytes data) {
  if (data.size() < sizeof(u32))
    return log_node_failure(FailureKind::condition, "!(inPropertyDataSize < sizeof(uint32_t))",
                            IoStatus::bad_argument, "_setProperty");
  const NodeProperty* const property = find(id);
  if (!property) return store_value(id, data);
  return property->set ? property->set(*this, data) : node_property::refuse_write();
}

IoStatus AudioNodeBase::setProperty(u32 id, Bytes data) {
  const IoStatus status = handle_set_property(id, data);
  if (status == IoStatus::ok)
    notify_listeners(id, data);
  else
    HMX_log(kLogAudioError, "Node<%s>::_setProperty(%d, %p, %zu) status 0x%x",
            FourCharacterText(record->identifier).text, id, static_cast<const void*>(data.data()),
            data.size(), static_cast<u32>(status));
  return status;
}

IoStatus AudioNodeBase::store_value(u32 id, Bytes data) {
  constexpr u32 kMax = 64;
  if (data.size() != sizeof(u32)) return node_property::refuse_wrong_size(data.size(), sizeof(u32));
  u32* value = find_value(id);
  if (!value) {
    if (property_count() >= kMax) return IoStatus::no_resources;
    if (!free_custom_property_count()) {
      HMX_log(kLogDebug, "Allocating %d PropertyDescriptor", CustomPropertyBlock::kCount);
      values_ = new CustomPropertyBlock{.values = {}, .used = 0, .next = values_};
    }
    auto& entry = values_->values[values_->used++];
    entry.id = id;
    value = &entry.value;
  }
  *value = Reader(data).read<u32>();
  return IoStatus::ok;
}

IoStatus AudioNodeBase::registerPropertyChangeNotificationFrom(u32 node, u32 property) const {
  AudioNodeBase* const owner = kAllAudioNodes.findByIdentifier(node);
  if (!owner) return log_node_failure(FailureKind::pointer, "propertyOwnerNode", IoStatus::bad_argument);
  return log_node_failure(
      FailureKind::call,
      "propertyOwnerNode->registerPropertyChangeNotificationFor(getIdentifier(), inProperty)",
      owner->registerPropertyChangeNotificationFor(record->identifier, property));
}
IoStatus AudioNodeBase::registerPropertyChangeNotificationFor(u32 listener, u32 property) {
  for (Listener& entry : listeners()) {
    if (entry.node == listener && entry.property == property) return IoStatus::ok;
    if (!entry.node) {
      entry = {listener, property};
      return IoStatus::ok;
    }
  }
  return log_node_failure(IoStatus::error);
}
void AudioNodeBase::notify_listeners(u32 id, Bytes data) {
  for (const Listener& entry : listeners()) {
    if (entry.property != id) continue;
    if (AudioNodeBase* const node = kAllAudioNodes.findByIdentifier(entry.node))
      node->propertyChangeNotification(record->identifier, id, data);
  }
}

IoStatus AudioNodeBase::attach(u32 client) {
  const char* const missing = !is_attachable_ ? "mPropertyTable[NodeProperties::kAttachable].value"
                              : isAttached()  ? "isDetached()"
                                              : nullptr;
  if (missing) return log_node_failure(FailureKind::condition, missing, IoStatus::not_permitted);
  client_ = client;
  return IoStatus::ok;
}
IoStatus AudioNodeBase::detach(u32 client) {
  if (!isAttached() || client_ != client)
    return log_node_failure(FailureKind::condition, "isAttached()", IoStatus::not_permitted);
  client_ = kNoClient;
  return IoStatus::ok;
}
