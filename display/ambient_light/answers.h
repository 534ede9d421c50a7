// What the clients at both ends, the host's and the always-on processor's, do with commands about brightness.
#pragma once
#include <vector>

#include "display/ambient_light/service.h"
#include "kit/endpoints/session.h"

constexpr bool is_brightness_command(u32 type) {
  return type >= LTQ::kFirstCommand && type <= LTQ::kLastCommand;
}
void report_unknown_command(u32 type);

void answer_ping(const ZLKService& client, const ZLKCommand& command, Bytes payload);
void execute(LTQService& root, const ZLKCommand& command, Bytes payload);  // and answers

inline std::vector<std::byte> copy_of(Bytes bytes) { return {bytes.begin(), bytes.end()}; }
