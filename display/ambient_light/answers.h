// Functions that both clients (for the host and for the always-on processor) use to handle brightness commands.
#pragma once
#include <vector>

#include "display/ambient_light/service.h"
#include "kit/endpoints/session.h"

constexpr bool is_brightness_command(u32 type) {
  return type >= LTQ::kFirstCommand && type <= LTQ::kLastCommand;
}
void report_unknown_command(u32 type);

void answer_ping(const ZLKService& client, const ZLKCommand& command, Bytes payload);
// Executes a brightness command and sends the answer.
void execute_command(LTQService& root, const ZLKCommand& command, Bytes payload);

inline std::vector<std::byte> copy_bytes(Bytes bytes) { return {bytes.begin(), bytes.end()}; }
