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

namespace node_property {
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
  const bool fits = write(out, std::invoke(member, static_cast<const ClassOf<member>&>(node)));
  return fits ? IoStatus::ok : IoStatus::bad_argument;
}

// A packed record is not copied on the way: some are too large for the stack.
template <auto member, auto setter>
IoStatus set(AudioNodeBase& node, Bytes data) {
  auto& object = static_cast<ClassOf<member>&>(node);
  using Value = std::remove_cvref_t<decltype(object.*member)>;
  if (data.size() != sizeof(Value)) return IoStatus::bad_argument;
  if constexpr (setter == nullptr)
    return std::memcpy(&(object.*member), data.data(), sizeof(Value)), IoStatus::ok;
  else if constexpr (alignof(Value) == 1)
    return (object.*setter)(*reinterpret_cast<const Value*>(data.data()));
  else
    return (object.*setter)(Reader(data).read<Value>());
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
