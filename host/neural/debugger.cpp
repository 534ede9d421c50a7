#include "host/neural/debugger.h"

#include <algorithm>

using namespace neural_debug;

namespace host {
namespace {
constexpr u32 kTextBufferSize = 64 << 10;  // size of the buffer for the text in an answer

NeuralDebugger::Object to_object(const neural_debug::Object& object) {
  return {object.handle, object.name, object.level, object.children};
}
}  // namespace

Status NeuralDebugger::send_command(std::span<std::byte> record, std::string* text) {
  const Buffer buffer = session_.memory.allocate(record.size() + (text ? kTextBufferSize : 0));
  std::ranges::copy(record, buffer.bytes.begin());
  buffer.at<Header>().verbose = is_verbose;
  host_.send_debug_request({buffer.address, buffer.bytes.size(), 0});
  std::ranges::copy(buffer.bytes.first(record.size()), record.begin());
  if (text) {
    const std::string_view all(reinterpret_cast<const char*>(buffer.bytes.data()), buffer.bytes.size());
    *text = all.substr(record.size(), all.find('\0', record.size()) - record.size());
  }
  const auto status = static_cast<Status>(buffer.at<Header>().status);
  session_.memory.release(buffer);
  return status;
}

NeuralDebugger::Object NeuralDebugger::object(Query id) {
  ObjectRecord record{};
  send_command(id, record);
  return to_object(record.object);
}

std::optional<NeuralDebugger::Object> NeuralDebugger::find(std::string_view name) {
  NamedObject record{};
  name.copy(record.name, sizeof record.name);
  if (send_command(kObjectByName, record) != kSuccess) return {};
  return Object{record.handle, std::string(name), record.level, record.children};
}

std::optional<NeuralDebugger::Object> NeuralDebugger::child(u64 parent, u32 index) {
  ChildRecord record{};
  record.handle = parent;
  record.index = index;
  if (send_command(kChildObject, record) != kSuccess) return {};
  return to_object(record.child);
}

std::optional<u32> NeuralDebugger::set_level(u64 handle, u32 level, bool recursively) {
  LogLevelRecord record{};
  record.handle = handle;
  record.level = level;
  if (send_command(recursively ? kSetLogLevelRecursively : kSetLogLevel, record) != kSuccess) return {};
  return record.level;
}

std::string NeuralDebugger::text(Query id) {
  TextRecord record{{}, kTextBufferSize};
  std::string text;
  send_command(id, record, &text);
  return text;
}

std::string NeuralDebugger::text(Query id, u64 handle) {
  ObjectText record{{}, 0, handle, kTextBufferSize};
  std::string text;
  send_command(id, record, &text);
  return text;
}

}  // namespace host
