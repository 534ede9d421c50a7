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
std::string unknown(u64 word) { return print("%#lx", word); }
std::string named(const char* what, u64 value) { return print("%s %lu", what, value); }
std::string placed(const char* what, u64 address) { return print("%s at %#lx", what, address); }

std::string size_text(u64 size) {
  return size % (1 << 20) ? print("%lu KB", size >> 10) : print("%lu MB", size >> 20);
}

std::string buffer(const char* what, u64 word) {
  const auto [address, size] = decode_buffer(word);
  if (!address) return print("asks for %s of %s", what, size_text(size).c_str());
  return placed((what + (", " + size_text(size))).c_str(), address);
}

std::string endpoint_map(const ManagementWord& word) {
  std::string numbers;
  for (u32 bit = 0; bit < 32; ++bit)
    if (word.map >> bit & 1) numbers += " " + std::to_string(32 * word.map_index + bit);
  return (numbers.empty() ? " none" : numbers) + (word.last_map ? "" : ", more follow");
}

std::string power(const char* what, const ManagementWord& word) {
  return print("%s: %s", what, power_state_name(power_state_from_wire(word.power)).c_str());
}

std::string management_from_host(const ManagementWord& word) {
  switch (word.type) {
    case kHello: return "wake up";
    case kHelloReply:
      return print("version %lu accepted, options %#lx", +word.highest_version, +word.host_options);
    case kEchoRequest: return print("echo %#lx", +word.value);
    case kEndpointRun:
      switch (word.value) {
        case kStartEndpoint: return named("start endpoint", word.endpoint);
        case kStopEndpoint: return named("stop endpoint", word.endpoint);
        default: return named("neither start nor stop of endpoint", word.endpoint);
      }
    case kLocalPower: return power("wanted power state", word);
    case kEndpointMap: return "start endpoints" + endpoint_map(word);
    case kPowerHold: return word.release ? "power hold released" : "power hold taken";
    case kHostPower: return power("host power state", word);
    default: return unknown(word.word);
  }
}

std::string management_from_coprocessor(const ManagementWord& word) {
  switch (word.type) {
    case kHello: return print("hello, versions %lu to %lu", +word.lowest_version, +word.highest_version);
    case kEchoReply: return print("echo %#lx", +word.value);
    case kLocalPowerAck: return power("power state", word);
    case kEndpointMap: return "has endpoints" + endpoint_map(word);
    case kHostPower: return power("host power state noted", word);
    default: return unknown(word.word);
  }
}

std::string management(bool from_host, u64 word) {
  return from_host ? management_from_host({word}) : management_from_coprocessor({word});
}

std::string crash_log(bool from_host, u64 word) {
  constexpr u64 value = (u64{1} << 56) - 1;
  if (from_host) switch (word & value) {
      case KSQ_CRASH_MESSAGE_LOG_STOP: return "write a crash log and stop";
      case KSQ_CRASH_MESSAGE_LOG: return "write a crash log and go on";
      case kClearCrashLog: return "crash log has been read";
    }
  return buffer("crash-log memory", word);
}

std::string system_log(bool from_host, u64 word) {
  const SyslogNotice notice{word};
  switch (notice.type) {
    case kSyslogEntryReady: return named(from_host ? "has read entry" : "entry", notice.index);
    case kSyslogGeometry:
      return from_host ? print("log parameters %#lx", word & 0x3FFF'FFFF)
                       : print("%lu entries with %lu characters", +notice.entry_count, +notice.text_size);
    case kBufferInPages:
    case kBufferInMegabytes: return buffer("log memory", word);
    default: return unknown(word);
  }
}

std::string trace_events_from_host(const KdebugWord& word) {
  switch (word.type) {
    case kKdebugSetRing: return placed("event memory", word.value);
    case kKdebugSetFilter: return placed("event filter", word.value);
    case kKdebugConsumed: return named("has read events up to", word.value);
    case kKdebugReset: return "forget all events";
    case kKdebugDisable: return "record no events";
    case kKdebugEnable: return "record events";
    case kKdebugNotifyMe: return "tell when there are events";
    case kKdebugQuery: return "asks where events are kept";
    case kKdebugFilterChanged: return "event filter changed";
    default: return unknown(word.word);
  }
}

std::string trace_events(bool from_host, u64 message) {
  const KdebugWord word{message};
  if (from_host) return trace_events_from_host(word);
  switch (word.type) {
    case kKdebugCapacityIs: return named("room for events:", word.value);
    case kKdebugRingIs: return placed(print("%lu events", +word.capacity).c_str(), word.ring_page << 12);
    case kKdebugFilterIs: return placed("event filter", word.value);
    case kKdebugReady: return named("events up to", word.value);
    case kKdebugTimeType: return named("time stamps of type", word.value);
    default: return unknown(message);
  }
}

std::string reports(bool from_host, u64 word) {
  if (from_host) switch (const IoReportRequest request{word}; request.command) {
      case kIoReportBuffer: return buffer("report memory", word);
      case kIoReportRefresh: return "refresh the reports";
      case kIoReportAcknowledge: return "channel seen";
    }
  switch (word) {
    case kIoReportRefreshed: return "reports refreshed";
    case kIoReportChannelAdded: return "channel added";
    case kIoReportFormatted: return "report memory formatted";
    default: return buffer("report memory", word);
  }
}
}  // namespace

const Languages kKernelLanguages = {
    {KSQ_EP_MANAGEMENT, {"management", management}}, {KSQ_EP_CRASHLOG, {"crash log", crash_log}},
    {KSQ_EP_SYSLOG, {"system log", system_log}},     {KSQ_EP_KDEBUG, {"trace events", trace_events}},
    {KSQ_EP_REPORT, {"reports", reports}},
};

std::string endpoint_name(u32 endpoint, const Languages& languages) {
  const auto spoken = languages.find(endpoint);
  return spoken == languages.end() ? "endpoint " + std::to_string(endpoint) : spoken->second.endpoint;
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

std::string describe(bool from_host, u32 endpoint, u64 word, const Languages& languages) {
  const auto spoken = languages.find(endpoint);
  return spoken == languages.end() ? unknown(word) : spoken->second.describe(from_host, word);
}

std::string to_text(const Traffic& traffic, const Languages& languages) {
  const auto& [time, from_host, endpoint, word] = traffic;
  return print("%s %s %-13s %s", seconds(time).c_str(), from_host ? "->" : "<-",
               endpoint_name(endpoint, languages).c_str(),
               describe(from_host, endpoint, word, languages).c_str());
}

}  // namespace host
