// Looks into the neural firmware's framework: its objects, their reports and levels, tasks, memory and state machines.
//
//   host::NeuralDebugger debugger(machine.session, machine.host);
//   const auto engine = debugger.find("QtxEngine");
//   debugger.info(engine->handle)          // what it says of itself
//   debugger.set_level(engine->handle, 0)  // it tells no errors any more
#pragma once
#include "host/neural/host.h"
#include "neural/protocol/debug.h"

namespace host {

class NeuralDebugger {
 public:
  NeuralDebugger(Session& session, NeuralHost& host) : session_(session), host_(host) {}

  struct Object {
    u64 handle = 0;  // 0: there is none
    std::string name;
    u32 level = 0, children = 0;
  };
  Object root() { return object(neural_debug::kRoot); }
  Object environment() { return object(neural_debug::kEnvironment); }
  std::optional<Object> find(std::string_view name);
  // Handle 0: there are not so many. Nothing: that is no object.
  std::optional<Object> child(u64 of, u32 index);

  // What it was.
  std::optional<u32> set_level(u64 handle, u32 level, bool recursively = false);

  std::string text(neural_debug::Look id);  // a text command
  std::string text(neural_debug::Look id, u64 handle);
  std::string info(u64 handle) { return text(neural_debug::kObjectInfo, handle); }

  // Any record, with room for a text behind it. It becomes the answer.
  template <typename Record>
  neural_debug::Status ask(u16 id, Record& record, std::string* text = nullptr) {
    record.header.command = id;
    return ask(std::as_writable_bytes(std::span(&record, 1)), text);
  }
  bool is_verbose = false;  // the firmware's log tells of it, too

 private:
  Object object(neural_debug::Look id);
  neural_debug::Status ask(std::span<std::byte> record, std::string* text);

  Session& session_;
  NeuralHost& host_;
};

}  // namespace host
