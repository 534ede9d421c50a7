#include "host/describe.h"

#include "host/text.h"
#include "kernel/protocol/buffer_word.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/ioreport_format.h"
#include "kernel/protocol/kdebug_format.h"
#include "kernel/protocol/management_word.h"
#include "kernel/protocol/syslog_format.h"
#include "kernel/protocol/system_endpoints.h"

namespace host {
namespace {
std::string describe_unknown_word(u64 word) { return print("%#lx", word); }
std::string describe_value(const char* what, u64 value) { return print("%s %lu", what, value); }
std::string describe_address(const char* what, u64 address) { return print("%s at %#lx", what, address); }

std::string format_size(u64 size) {
  return size % (1 << 20) ? print("%lu KB", size >> 10) : print("%lu MB", size >> 20);
}

std::string buffer(const char* what, u64 word) {
  const auto [address, size] = decode_buffer(word);
  if (!address) return print("asks for %s of %s", what, format_size(size).c_str());
  return describe_address((what + (", " + format_size(size))).c_str(), address);
}

std::string describe_endpoint_map(const ManagementWord& word) {
  std::string numbers;
  for (u32 bit = 0; bit < 32; ++bit)
    if (word.map >> bit & 1) numbers += " " + std::to_string(32 * word.map_index + bit);
  return (numbers.empty() ? " none" : numbers) + (word.last_map ? "" : ", more follow");
}

std::string power(const char* what, const ManagementWord& word) {
  return print("%s: %s", what, power_state_name(power_state_from_wire(word.power)).c_str());
}

std::string describe_management_request(const ManagementWord& word) {
  switch (word.type) {
    case kHello: return "wake up";
    case kHelloReply:
      return print("version %lu accepted, options %#lx", +word.highest_version, +word.host_options);
    case kEchoRequest: return print("echo %#lx", +word.value);
    case kStartOrStopEndpoint:
      switch (word.value) {
        case kStartEndpointAction: return describe_value("start endpoint", word.endpoint);
        case kStopEndpointAction: return describe_value("stop endpoint", word.endpoint);
        default: return describe_value("neither start nor stop of endpoint", word.endpoint);
      }
    case kLocalPower: return power("wanted power state", word);
    case kEndpointMap: return "start endpoints" + describe_endpoint_map(word);
    case kPowerHold: return word.release ? "power hold released" : "power hold taken";
    case kHostPower: return power("host power state", word);
    default: return describe_unknown_word(word.word);
  }
}

std::string describe_management_reply(const ManagementWord& word) {
  switch (word.type) {
    case kHello: return print("hello, versions %lu to %lu", +word.lowest_version, +word.highest_version);
    case kEchoReply: return print("echo %#lx", +word.value);
    case kLocalPowerAck: return power("power state", word);
    case kEndpointMap: return "has endpoints" + describe_endpoint_map(word);
    case kHostPower: return power("host power state noted", word);
    default: return describe_unknown_word(word.word);
  }
}

std::string management(bool from_host, u64 word) {
  return from_host ? describe_management_request({word}) : describe_management_reply({word});
}

std::string describe_crash_log_word(bool from_host, u64 word) {
  constexpr u64 value = (u64{1} << 56) - 1;
  if (from_host) switch (word & value) {
      case KSQ_CRASH_MESSAGE_LOG_STOP: return "write a crash log and stop";
      case KSQ_CRASH_MESSAGE_LOG: return "write a crash log and go on";
      case kClearCrashLogMessage: return "crash log has been read";
    }
  return buffer("crash-log memory", word);
}

std::string describe_syslog_word(bool from_host, u64 word) {
  const SyslogNotification notice{word};
  switch (notice.type) {
    case kSyslogEntryReady: return describe_value(from_host ? "has read entry" : "entry", notice.index);
    case kSyslogBufferLayout:
      return from_host ? print("log parameters %#lx", word & 0x3FFF'FFFF)
                       : print("%lu entries with %lu characters", +notice.entry_count, +notice.text_size);
    case kBufferSizeInPages:
    case kBufferSizeInMegabytes: return buffer("log memory", word);
    default: return describe_unknown_word(word);
  }
}

std::string describe_kdebug_request(const KdebugWord& word) {
  switch (word.type) {
    case kKdebugSetRing: return describe_address("event memory", word.value);
    case kKdebugSetFilter: return describe_address("event filter", word.value);
    case kKdebugConsumed: return describe_value("has read events up to", word.value);
    case kKdebugReset: return "forget all events";
    case kKdebugDisable: return "record no events";
    case kKdebugEnable: return "record events";
    case kKdebugRequestNotification: return "tell when there are events";
    case kKdebugQuery: return "asks where events are kept";
    case kKdebugFilterChanged: return "event filter changed";
    default: return describe_unknown_word(word.word);
  }
}

std::string describe_kdebug_word(bool from_host, u64 message) {
  const KdebugWord word{message};
  if (from_host) return describe_kdebug_request(word);
  switch (word.type) {
    case kKdebugRequiredCapacity: return describe_value("room for events:", word.value);
    case kKdebugRingAddress:
      return describe_address(print("%lu events", +word.capacity).c_str(), word.ring_page << 12);
    case kKdebugFilterAddress: return describe_address("event filter", word.value);
    case kKdebugReady: return describe_value("events up to", word.value);
    case kKdebugTimeTypeChanged: return describe_value("time stamps of type", word.value);
    default: return describe_unknown_word(message);
  }
}

std::string reports(bool from_host, u64 word) {
  if (from_host) switch (const IoReportRequest request{word}; request.command) {
      case kIoReportSetBuffer: return buffer("report memory", word);
      case kIoReportRefresh: return "refresh the reports";
      case kIoReportAcknowledge: return "channel seen";
    }
  switch (word) {
    case kIoReportRefreshedMessage: return "reports refreshed";
    case kIoReportChannelAddedMessage: return "channel added";
    case kIoReportFormattedMessage: return "report memory formatted";
    default: return buffer("report memory", word);
  }
}
}  // namespace

const ProtocolDescriptions kKernelProtocols = {
    {KSQ_EP_MANAGEMENT, {"management", management}},
    {KSQ_EP_CRASHLOG, {"crash log", describe_crash_log_word}},
    {KSQ_EP_SYSLOG, {"system log", describe_syslog_word}},
    {KSQ_EP_KDEBUG, {"trace events", describe_kdebug_word}},
    {KSQ_EP_REPORT, {"reports", reports}},
};

std::string endpoint_name(u32 endpoint, const ProtocolDescriptions& protocols) {
  const auto protocol = protocols.find(endpoint);
  return protocol == protocols.end() ? "endpoint " + std::to_string(endpoint) : protocol->second.endpoint;
}

std::string power_state_name(u32 state) {
  switch (state) {
    case KSQ_POWER_OFF: return "off";
    case KSQ_POWER_SLEEP_UNREACHABLE: return "sleep";
    case KSQ_POWER_DEEP_SLEEP_UNREACHABLE: return "deep sleep";
    case KSQ_POWER_DEEP_SLEEP: return "deep sleep, crash log reachable";
    case KSQ_POWER_SLEEP: return "sleep, crash log reachable";
    case KSQ_POWER_NAP: return "idle";
    case KSQ_POWER_QUIESCED: return "quiesced";
    case KSQ_POWER_ON: return "on";
    default: return "unknown";
  }
}

std::string describe(bool from_host, u32 endpoint, u64 word, const ProtocolDescriptions& protocols) {
  const auto protocol = protocols.find(endpoint);
  return protocol == protocols.end() ? describe_unknown_word(word)
                                     : protocol->second.describe(from_host, word);
}

std::string to_text(const MailboxTransfer& traffic, const ProtocolDescriptions& protocols) {
  const auto& [time, from_host, endpoint, word] = traffic;
  return print("%s %s %-13s %s", seconds(time).c_str(), from_host ? "->" : "<-",
               endpoint_name(endpoint, protocols).c_str(),
               describe(from_host, endpoint, word, protocols).c_str());
}

}  // namespace host
