// What a node shows of itself, and what others may set, by number. Each class adds its own to those that it inherits;
// lengths follow from types:
//
//   constinit const NodeProperties MicrophoneNode::kProperties{
//       .inherited = &AudioNode::kProperties,
//       .own = {writable<&MicrophoneNode::settings_, &MicrophoneNode::setSettings>(200),
//               readable<&MicrophoneNode::sensitivities>(208)},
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
  IoStatus (*get)(const AudioNodeBase& node, Writer& out);  // null: reads 0
  IoStatus (*set)(AudioNodeBase& node, Bytes data);         // null: only the node itself changes it
};

struct NodeProperties {
  const NodeProperties* inherited;
  std::initializer_list<NodeProperty> own;
};

// A record that the host may also write in part. From then on it is as short as that, and takes no more.
template <typename T>
struct HostRecord {
  T value{};
  u64 size = sizeof(T);
};

namespace node_property {
// They say in the log what does not fit.
IoStatus refuse_room(u64 offered, u64 needed);
IoStatus refuse_size(u64 given, u64 accepted);

template <typename Value, typename Class>
std::type_identity<Class> class_of(Value Class::*);
template <auto member>
using ClassOf = typename decltype(class_of(member))::type;

template <typename Value>
bool write(Writer& out, const Value& value) {
  return out.write(value);
}
inline bool write(Writer& out, AudioState state) { return out.write(code_of(state)); }

template <auto member>  // also a function
IoStatus get(const AudioNodeBase& node, Writer& out) {
  const auto& value = std::invoke(member, static_cast<const ClassOf<member>&>(node));
  return write(out, value) ? IoStatus::ok : refuse_room(out.left(), sizeof value);
}

// A packed record is not copied on the way: some are too large for the stack.
template <auto member, auto setter>
IoStatus set(AudioNodeBase& node, Bytes data) {
  auto& object = static_cast<ClassOf<member>&>(node);
  using Value = std::remove_cvref_t<decltype(object.*member)>;
  if (data.size() != sizeof(Value)) return refuse_size(data.size(), sizeof(Value));
  if constexpr (std::is_null_pointer_v<decltype(setter)>) {
    std::memcpy(&(object.*member), data.data(), sizeof(Value));
    return IoStatus::ok;
  } else if constexpr (alignof(Value) == 1)
    return (object.*setter)(*reinterpret_cast<const Value*>(data.data()));
  else
    return (object.*setter)(Reader(data).read<Value>());
}

template <auto member, auto setter>
IoStatus set_start(AudioNodeBase& node, Bytes data) {
  auto& object = static_cast<ClassOf<member>&>(node);
  auto& value = object.*member;
  if (data.size() > sizeof value) return refuse_size(data.size(), sizeof value);
  std::memcpy(&value, data.data(), data.size());
  if constexpr (std::is_null_pointer_v<decltype(setter)>)
    return IoStatus::ok;
  else
    return (object.*setter)();
}

template <auto member>
IoStatus get_part(const AudioNodeBase& node, Writer& out) {
  const auto& record = static_cast<const ClassOf<member>&>(node).*member;
  return out.write(&record.value, record.size) ? IoStatus::ok : refuse_room(out.left(), record.size);
}
template <auto member>
IoStatus set_part(AudioNodeBase& node, Bytes data) {
  auto& record = static_cast<ClassOf<member>&>(node).*member;
  if (data.size() > record.size) return refuse_size(data.size(), record.size);
  record.size = data.size();
  std::memcpy(&record.value, data.data(), data.size());
  return IoStatus::ok;
}
}  // namespace node_property

// Some are set by other means than they are read, or answer the attempt in their own way.
template <auto member>
constexpr NodeProperty readable(u32 id, decltype(NodeProperty::set) set = nullptr) {
  return {id, node_property::get<member>, set};
}
template <auto member, auto setter = nullptr>
constexpr NodeProperty writable(u32 id) {
  return {id, node_property::get<member>, node_property::set<member, setter>};
}
// The host may also write its first bytes alone; the others stay.
template <auto member, auto setter = nullptr>
constexpr NodeProperty writable_from_start(u32 id) {
  return {id, node_property::get<member>, node_property::set_start<member, setter>};
}
template <auto member>
constexpr NodeProperty host_record(u32 id) {
  return {id, node_property::get_part<member>, node_property::set_part<member>};
}
