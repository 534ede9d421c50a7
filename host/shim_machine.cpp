/*
 * Puts the mailbox traffic of the shim firmware into words. Messages at the shim's endpoint are
 * split into their fields and given a readable opcode; traffic at other endpoints is left to the
 * base class.
 */
#include "host/shim_machine.h"

#include "host/text.h"

namespace host {
namespace {
// Covers requests and answers alike, since traffic of both directions is described. An opcode
// without a case still gets a text.
const char* meaning(u32 opcode) {
  switch (opcode) {
    case kPing: return "are you there?";
    case kGetValue: return "value";
    case kSetParameter: return "set parameter";
    case kConfigure: return "configure the FIFO";
    case kEnqueue: return "take a buffer";
    case kQuery: return "where are you?";
    case kStop: return "stop";
    case kPause: return "pause";
    case kResume: return "go on";
    case kResetStatistics: return "reset the statistics";
    case kWriteStatistics: return "write the statistics";
    case kAcknowledge: return "done";
    case kError: return "refused";
    case kValue: return "value";
    case kComplete: return "complete";
    case kPosition: return "position";
    default: return "unknown";
  }
}
}  // namespace

std::string ShimMachine::describe(const Traffic& traffic) const {
  if (traffic.endpoint != kShimMailboxEndpoint) return Machine::describe(traffic);
  const HostMessage message{traffic.word};
  // Copies the fields into plain integers, which match the conversions in the format string,
  // unlike the field objects themselves.
  const u32 endpoint = message.endpoint, tag = message.tag, parameter = message.parameter,
            data = message.data;
  return to_text(
      traffic, "fennix_msg",
      print("%u: %s, tag %u, parameter %u, %#x", endpoint, meaning(message.opcode), tag, parameter, data));
}

}  // namespace host
