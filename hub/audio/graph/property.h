// Numbered properties of a node. Each class adds its own properties to the inherited ones; sizes follow from the types:
//
//   constinit const NodeProperties MicrophoneNode::kProperties{
//       .inherited = &AudioNode::kProperties,
//       .own = {writable_property<&MicrophoneNode::settings_, &MicrophoneNode::setSettings>(200),
//               readable_property<&MicrophoneNode::sensitivities>(208)},
//   };
#pragma once
#include <functional>

#include "common/io_status.h"
#include "common/reader.h"
#include "common/writer.h"
#include "hub/audio/graph/state.h"

class AudioNodeBase;
using Bytes = std::span<const std::byte>;

struct NodeProperty {
  u32 id;
  IoStatus (*get)(const AudioNodeBase& node, Writer& out);  // null: the property reads as 0
  IoStatus (*set)(AudioNodeBase& node, Bytes data);         // null: read-only
};

struct NodeProperties {
  const NodeProperties* inherited;
  std::initializer_list<NodeProperty> own;
};

// A record that the host may shorten by writing only its first part. From then on the record has that size, and longer
// values are refused.
template <typename T>
struct VariableSizeRecord {
  T value{};
  u64 size = sizeof(T);
};

namespace node_property {
// These functions log a size mismatch.
IoStatus refuse_small_output(u64 offered, u64 needed);
IoStatus refuse_wrong_size(u64 size, u64 expected_size);
IoStatus refuse_long_record(u64 size, u64 max_size);

template <typename Value, typename Class>
std::type_identity<Class> class_of(Value Class::*);
template <auto member>
using ClassOf = typename decltype(class_of(member))::type;

template <typename Value>
bool write(Writer& out, const Value& value) {
  return out.write(value);
}
inline bool write(Writer& out, AudioState state) { return out.write(state_code(state)); }

template <auto member>  // `member` is a data member or a member function
IoStatus get(const AudioNodeBase& node, Writer& out) {
  const auto& value = std::invoke(member, static_cast<const ClassOf<member>&>(node));
  return write(out, value) ? IoStatus::ok : refuse_small_output(out.remaining(), sizeof value);
}

// Sets a property. The setter gets a packed record as a reference to the received data, because some of these records
// are too large to be copied to the stack.
template <auto member, auto setter>
IoStatus set(AudioNodeBase& node, Bytes data) {
  auto& object = static_cast<ClassOf<member>&>(node);
  using Value = std::remove_cvref_t<decltype(object.*member)>;
  if (data.size() != sizeof(Value)) return refuse_wrong_size(data.size(), sizeof(Value));
  if constexpr (std::is_null_pointer_v<decltype(setter)>) {
    std::memcpy(&(object.*member), data.data(), sizeof(Value));
    return IoStatus::ok;
  } else if constexpr (alignof(Value) == 1)
    return (object.*setter)(*reinterpret_cast<const Value*>(data.data()));
  else
    return (object.*setter)(Reader(data).read<Value>());
}

template <auto member, auto setter>
IoStatus set_first_value_bytes(AudioNodeBase& node, Bytes data) {
  auto& object = static_cast<ClassOf<member>&>(node);
  auto& value = object.*member;
  if (data.size() > sizeof value) return refuse_wrong_size(data.size(), sizeof value);
  std::memcpy(&value, data.data(), data.size());
  if constexpr (std::is_null_pointer_v<decltype(setter)>)
    return IoStatus::ok;
  else
    return (object.*setter)();
}

template <auto member>
IoStatus get_member(const AudioNodeBase& node, Writer& out) {
  const auto& record = static_cast<const ClassOf<member>&>(node).*member;
  return out.write(&record.value, record.size) ? IoStatus::ok
                                               : refuse_small_output(out.remaining(), record.size);
}
template <auto member>
IoStatus set_member(AudioNodeBase& node, Bytes data) {
  auto& record = static_cast<ClassOf<member>&>(node).*member;
  if (data.size() > record.size) return refuse_long_record(data.size(), record.size);
  record.size = data.size();
  std::memcpy(&record.value, data.data(), data.size());
  return IoStatus::ok;
}
}  // namespace node_property

// A property that can be read. Writes are refused, unless `set` handles them; `set` can also refuse them with another
// error.
template <auto member>
constexpr NodeProperty readable_property(u32 id, decltype(NodeProperty::set) set = nullptr) {
  return {id, node_property::get<member>, set};
}
template <auto member, auto setter = nullptr>
constexpr NodeProperty writable_property(u32 id) {
  return {id, node_property::get<member>, node_property::set<member, setter>};
}
// A property of which the host may write only the first bytes; the remaining bytes do not change.
template <auto member, auto setter = nullptr>
constexpr NodeProperty partially_writable_property(u32 id) {
  return {id, node_property::get<member>, node_property::set_first_value_bytes<member, setter>};
}
template <auto member>
constexpr NodeProperty variable_size_property(u32 id) {
  return {id, node_property::get_member<member>, node_property::set_member<member>};
}
