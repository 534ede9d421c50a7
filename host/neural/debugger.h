// Inspects the framework of the neural firmware: objects with their reports and log levels, tasks, memory and state
// machines.
//
//   host::NeuralDebugger debugger(machine.session, machine.host);
//   const auto engine = debugger.find("QtxEngine");
//   debugger.info(engine->handle)          // returns the object's report
//   debugger.set_level(engine->handle, 0)  // stops its error messages
#pragma once
#include "host/neural/host.h"
#include "neural/protocol/debug.h"

namespace host {

class NeuralDebugger {
 public:
  NeuralDebugger(Session& session, NeuralHost& host) : session_(session), host_(host) {}

  struct Object {
    u64 handle = 0;  // 0: no such object
    std::string name;
    u32 level = 0, children = 0;
  };
  Object root() { return object(neural_debug::kRootObject); }
  Object environment() { return object(neural_debug::kEnvironment); }
  std::optional<Object> find(std::string_view name);
  // Returns an object with handle 0 if the index is too high, or nothing if `parent` is not an object.
  std::optional<Object> child(u64 parent, u32 index);

  // Returns the previous level, or nothing if there is no such object.
  std::optional<u32> set_level(u64 handle, u32 level, bool recursively = false);

  std::string text(neural_debug::Query id);  // sends a command that returns text
  std::string text(neural_debug::Query id, u64 handle);
  std::string info(u64 handle) { return text(neural_debug::kObjectInfo, handle); }

  // Sends any record and replaces it by the answer. `text` receives the text that follows the answer.
  template <typename Record>
  neural_debug::Status send_command(u16 id, Record& record, std::string* text = nullptr) {
    record.header.command = id;
    return send_command(std::as_writable_bytes(std::span(&record, 1)), text);
  }
  bool is_verbose = false;  // also writes the answers to the firmware's log

 private:
  Object object(neural_debug::Query id);
  neural_debug::Status send_command(std::span<std::byte> record, std::string* text);

  Session& session_;
  NeuralHost& host_;
};

}  // namespace host
