#include "neural/framework/reports/debug_agent.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

CDebugAgent::PrintDestination CDebugAgent::text_;

CDebugAgent::CDebugAgent(const char* name, CObject* parent, int priority, CChannelManager& manager, u64 index)
    : CObject(name, parent),
      manager_(manager),
      channel_(
          manager.RegisterByIndex(index, signal_semaphore, static_cast<_ksq_semaphore*>(request_signal_))) {
  constexpr u64 kStackSize = 512;
  ZQM_ASSERT(channel_);
  spawn(CObject::name(), priority, kStackSize, {request_signal_});
}
CDebugAgent::~CDebugAgent() { close(); }

void CDebugAgent::close() {
  manager_.Unregister(channel_);
  end();
}

void CDebugAgent::on_signal(_ksq_semaphore*) {
  while (auto message = channel_->receive()) {
    handle_request(*message);
    channel_->send(*message);
  }
}

// The record is unmapped when this function returns. Only then does on_signal() send the answer, after which the host
// may use the memory for anything.
void CDebugAgent::handle_request(Message& message) {
  const HostMemory memory(message.address, message.length);
  if (memory.size() < sizeof(Header)) return;
  const Status status = process(memory, message.argument);
  memory.write(u16{status}, offsetof(Header, status));
}

// Works on a copy, since the host may change the record at any time.
CDebugAgent::Status CDebugAgent::process(const HostMemory& memory, u64& argument) {
  constexpr u64 kMaxRecordSize = sizeof(neural_debug::ChildRecord);
  alignas(8) u8 record[kMaxRecordSize];
  const auto header = memory.read<Header>();
  if (header.command >= neural_debug::kCommands) return CustomCmdProcess(memory, argument);
  const Command& command = kCommands[header.command];
  if (!command.answer) return neural_debug::kSuccess;
  memory.read(0, record, command.size);
  text_ = {&memory, 0, 0};
  const Status status = command.answer(*this, record);
  text_ = {};
  if (status == neural_debug::kSuccess) memory.write(0, record, command.size);
  return status;
}

PrintFunction CDebugAgent::select_text_output(u32 offset, u32 capacity) {
  if (!capacity) return CLogger::Print;
  text_.offset = offset;
  text_.capacity = static_cast<u32>(text_.memory->subview(offset, capacity).size());
  return Print;
}

// The text is always terminated. If it is cut, the terminator replaces its last character.
int CDebugAgent::Print(const char* format, ...) {
  if (!text_.capacity) return 0;
  char text[512];
  std::va_list arguments;
  va_start(arguments, format);
  const int length =
      std::vsnprintf(text, std::min<std::size_t>(sizeof text, text_.capacity), format, arguments);
  va_end(arguments);
  if (length <= 0) return 0;
  const auto written = static_cast<u32>(std::strlen(text));
  text_.memory->write(text_.offset, text, written + 1);
  text_.offset += written;
  text_.capacity = static_cast<u32>(length) < text_.capacity ? text_.capacity - written : 0;
  return length;
}

void CDebugAgent::log_request(const Header& header, const char* format, ...) {
  if (!header.verbose) return;
  std::va_list arguments;
  va_start(arguments, format);
  CLogger::VPrint(format, arguments);
  va_end(arguments);
}
