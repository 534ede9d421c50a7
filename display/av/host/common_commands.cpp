/*
 * Provides the table of shared commands, whose handlers answer in the record itself: field 0
 * receives the status and field 1 a result, if there is one. The event log commands share one
 * template that logs and refuses them.
 */
#include "display/av/host/common_commands.h"

#include "kit/log.h"

namespace {
// The values are indices into `kRefusals`, so both must keep the same order.
enum EventLogCommand { kClear, kSetCapacity, kSetCommandMask, kSetEventMask };

// The event log is configured by boot arguments, so these commands are refused.
template <EventLogCommand command>
void reject_event_log_command(PYXAVEPClient&, AVRecord& record) {
  constexpr const char* kRefusals[] = {
      "clearEventLog() not implemented!", "setEventLogMaxCapacity() not implemented!",
      "setEventLogCommandMask() not implemented!", "setEventLogEventMask() not implemented!"};
  zlk_log(kLogInfo, "%s", kRefusals[command]);
  record.set(0, IoStatus::unsupported);
}

}  // namespace

std::span<const AVCommand, PYXAVEPClient::kCommonCommandCount> common_commands() {
  // The position in this table is the command number that the host sends, so reordering the
  // entries would change the meaning of its commands.
  static constexpr AVCommand kCommands[PYXAVEPClient::kCommonCommandCount] = {
      {"ClearEventLog", 32, reject_event_log_command<kClear>},
      {"SetEventLogMaxCapacity", 32, reject_event_log_command<kSetCapacity>},
      {"SetEventLogCommandMask", 32, reject_event_log_command<kSetCommandMask>},
      {"SetEventLogEventMask", 32, reject_event_log_command<kSetEventMask>},
      {"GetLocation", 32,
       [](PYXAVEPClient& client, AVRecord& record) {
         record.set(1, u64{client.delegate().getLocation()});
         record.set(0, IoStatus::ok);
       }},
      {"GetUnit", 32,
       [](PYXAVEPClient& client, AVRecord& record) {
         record.set(1, u64{client.delegate().getUnit()});
         record.set(0, IoStatus::ok);
       }},
      {"Open", 32,
       [](PYXAVEPClient& client, AVRecord& record) {
         // The client opens itself on behalf of the host. Field 1 tells if this succeeded, while
         // the status is `ok` in both cases.
         record.set(1, u64{client.open(client)});
         record.set(0, IoStatus::ok);
       }},
      {"Close", 16,
       [](PYXAVEPClient& client, AVRecord& record) {
         client.close(client);
         record.set(0, IoStatus::ok);
       }},
  };
  return kCommands;
}
