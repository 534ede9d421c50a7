// Messages between the host and the ranging supervisor. Before the host requests a session, it has to load the radio's
// firmware (link/transport.h), and to set kUwbCommsRoute to 1. Until it has set this property, sessions start, but
// their distances are not reported.
#pragma once
#include <algorithm>
#include <cstring>
#include <span>

#include "common/types.h"
#include "hub/ranging/radio_message.h"

enum RhuneSupervisorCommand : u32 {
  kRangingEcho = 0x00,
  kForwardToRadio = 0x20,     // followed by a command for the radio
  kNewServiceRequest = 0x21,  // followed by ServiceRequest: creates a job
  // The next two commands fail until the radio has answered the previous start or stop of the same session.
  kTriggerRangingStart = 0x22,  // followed by RangingTrigger
  kTriggerRangingStop = 0x23,   // followed by u16 ticket; the job itself remains
  // Followed by u16 ticket. If a measurement of this job is just arriving, there is an error report with
  // RangingStatus::radio_event_error.
  kCancelServiceRequest = 0x24,
  kHelloCommand = 0x25,
  kGetPowerStatsCommand = 0x26,
  kResetJobs = 0x27,
  kGetLastRadioHubTimeSync = 0x28,
  kApGoodbye = 0x29,
  kUpdateSessionData = 0x2B,  // followed by SessionData
  kSPMIPassthrough = 0x2E,    // followed by a message of the Bluetooth controller
  kUpdateSubrate = 0x2F,      // followed by SubrateRequest
  kGetCapabilities = 0x30,
  kTovikGetKey = 0x31,           // followed by u32 session
  kTovikDebugSetKey = 0x32,      // followed by u32 session and a key of 32 bytes
  kTovikDeleteKeys = 0x33,       // followed by u8 count, u32 sessions
  kLPEMEnable = 0x34,            // followed by 16 ignored bytes and the radio's command
  kTovikGetSessionStats = 0x35,  // followed by u32 session
  kSendActivityReport = 0x36,
  kConvertTime = 0x37,          // followed by ConvertTimeCommandPacket
  kEmulatedRhunePacket = 0x3D,  // followed by EmulatedRadioPacket
  kEmulatedBTPacket = 0x3E,     // followed by a message of the Bluetooth controller
};

enum RhuneSupervisorProperty : u32 {
  kSPMISettings = 208,   // u16: bits of SPMISetting
  kUwbCommsRoute = 209,  // u8: whether the radio's messages go to the hub
  // The devices that may start shared sessions on this device: u8 0, u64 number of devices (up to 24), and their
  // addresses with 6 bytes each. There are none until the host sets this property.
  kAllowlist = 210,
  kN7MacAddress = 211,  // u64
  kAllowN7Sleep = 212,  // u8, like all following properties without a comment
  kCalDataPushed = 213,
  kCmdQueueClearAllowed = 214,
  kLogVerbose = 215,        // u16
  kRhuneCoexAllowed = 216,  // u32
  kOTPWorkaroundCompleted = 217,
  kSleepBetweenRangingCycles = 218,
};
enum SPMISetting : u16 { kSPMIRouting = 1, kSPMIDump = 2, kSPMICopyToHost = 4, kSPMIAllowed = 8 };

// A ranging request of the host. Its last part is the command that starts the session on the radio, complete except for
// the session number and the time. The meaning of the command's bytes depends on the session type, so jobs access them
// by their offset in the whole request.
struct [[gnu::packed]] ServiceRequest {
  // Values from 0 to `max_generalized_mode` are modes of generalized sessions (see BEVGeneralizedRangingJob). Each
  // other value is a kind of session of its own.
  enum Kind : u8 { max_generalized_mode = 5, peer_to_peer = 100, shared, key_based, fira };

  u16 ticket;  // identifies the job in all messages
  u32 session_type;
  u8 kind;
  u8 trigger;
  u8 has_advertisement_trigger;
  u8 packet_type;  // type of the advertisements that start the session
  u8 has_updates;
  u8 priority;
  u8 reserved1[4];
  u16 request_ticket;
  u8 reserved2[7];
  u8 outlives_host_sleep;  // if 0, the job ends without an event when the host goes to sleep
  // Times in seconds for the alerts of key-based sessions, which group their measurements into blocks (see
  // hub/ranging/jobs/block_monitor.h): the longest time without a successful block, the time after the start at which
  // there is an alert in any case, and the interval between two alerts. An alert does not end when blocks are
  // successful again: after `alert_repeats`, the host gets it every 3 seconds until it stops the session.
  u16 block_times[3];
  u8 alert_repeats;
  u8 reserved3[16];
  u8 range_enable[84];

  bool is_generalized() const { return kind <= max_generalized_mode; }
  u8 byte(u32 offset) const { return reinterpret_cast<const u8*>(this)[offset]; }
  u32 uwb_session() const {
    u32 session;
    std::memcpy(&session, reinterpret_cast<const u8*>(this) + 61, sizeof session);
    return session;
  }
};
static_assert(sizeof(ServiceRequest) == 133 && offsetof(ServiceRequest, range_enable) == 49);

struct [[gnu::packed]] RangingTrigger {
  static constexpr u8 kRadioTimebase = 1;

  u16 ticket;
  // In microseconds from now. Until the clocks are synchronised (HostReportKind::clocks), FiRa and peer-to-peer
  // sessions start at once instead, and key-based sessions are refused. For such a peer-to-peer session, the host also
  // gets an error report with RangingStatus::job_not_started. With 0, key-based sessions start when both devices can be
  // ready: after 3 seconds, or after 250 ms on the responder.
  u64 offset;
  u32 uncertainty;
  u8 timebase = kRadioTimebase;
  u8 reserved;
  u64 peer;  // address with 48 bits
  // If 1, a peer-to-peer session starts at `offset` after the next event of the Bluetooth connection, and the host gets
  // the number of the event at its start (FutureConnectionEvent). If the 16-bit numbers would wrap around before the
  // start, there is an error report with RangingErrorDetail::invalid_event_counter instead. Each further event is then
  // a new attempt, so the session starts a little later.
  u8 on_connection_event;
  u32 connection_interval;  // in milliseconds
};
static_assert(sizeof(RangingTrigger) == 29);

struct [[gnu::packed]] SessionData {
  u16 ticket;
  u8 length;
  u8 data[16];
};
static_assert(sizeof(SessionData) == 19);

struct [[gnu::packed]] SubrateRequest {
  u16 ticket;
  u8 subrate;
};

// The radio's clock counts ticks, the other clocks count microseconds.
enum class RangingClock : u8 { radio = 1, bluetooth = 2, hub = 3 };
// Requests the conversion of a time. The result is a report (HostReportKind::converted_time). Until the clocks are
// synchronised, the request waits, and a further request replaces it. To or from the radio's clock, only times within 3
// seconds of the last synchronisation can be converted. For other times, the command fails, or there is no report if
// the request had to wait.
struct [[gnu::packed]] ConvertTimeCommandPacket {
  RangingClock from, to;
  u64 time;  // always in microseconds, although the radio's clock counts ticks
};

// A message of the radio. Its fields have the same offsets as in reports to the host.
struct [[gnu::packed]] RhunePacketRecord {
  u8 reserved[16] = {};
  u32 header = 0;
  u16 status = 0;
  u16 session = 0;
  u8 data[104] = {};

  static RhunePacketRecord of(std::span<const std::byte> message) {
    RhunePacketRecord record;
    std::memcpy(&record.header, message.data(),
                std::min(message.size(), sizeof record - offsetof(RhunePacketRecord, header)));
    return record;
  }
  u32 id() const { return RhuneRadioMessageHeader{header}.id; }
  template <typename T>
  T at(u32 offset) const {  // `offset` is relative to the start of the record
    T value;
    std::memcpy(&value, reinterpret_cast<const u8*>(this) + offset, sizeof value);
    return value;
  }
};
static_assert(sizeof(RhunePacketRecord) == 128);

// Kinds of reports, each with the type of its content. Kinds without a comment contain a RhunePacketRecord. All reports
// of the supervisor have the same size; unused bytes are zero. Some kinds have a longer content:
//   - generalized_status: u8 1, u16 ticket, u64 size of the radio's message, RhunePacketRecord
//   - block_complete: u8 whether this device is the responder, u16 ticket, u32 session type, u16 size of the radio's
//     message, RhunePacketRecord
//   - subrate: u16 ticket, u16 interval in milliseconds, u8 subrate, u8 event (0: changed, 1: refused, 2: current
//     subrate after a restart of the session or after the host's sleep), u32 status, RhunePacketRecord (only for event 0)
//   - key_based_ranging_started: u16 ticket, the first 24 bytes of a RhunePacketRecord, u64 start in microseconds of
//     the radio's clock
enum class HostReportKind : u32 {
  measurement = 224,            // RangeMeasurement
  error = 225,                  // RhuneErrorRecord
  job_event = 226,              // RhuneJobEvent
  debug_result = 227,           // u16 ticket, RhunePacketRecord
  unknown_event205 = 228,       // RhunePacketRecord, u64 size
  hello = 229,                  // RhunePacketRecord
  unknown_event209 = 230,       // like unknown_event205
  generalized_status = 231,     // see above
  bluetooth_packet = 232,       // the packet (64 bytes), u64 length
  power_statistics = 233,       //
  arrival_angle_data = 234,     // u16 ticket, RhunePacketRecord
  arrival_time_data = 235,      // u16 ticket, RhunePacketRecord
  queue_drained = 236,          // u8: always 1; the radio's reset is complete, and its command queue is empty
  connection_event = 237,       // FutureConnectionEvent
  application_payload = 238,    // u16 ticket, RhunePacketRecord
  capabilities = 239,           //
  ranging_key_operation = 240,  // KeyOperation, RhunePacketRecord
  block_complete = 241,         // see above
  subrate = 242,                // see above
  key_based_ranging_started = 243,  // see above
  session_statistics = 244,         // u8 reason, u16 ticket, BlockStatistics
  activity = 245,                   // RangingActivityReport
  clocks = 246,                     // u8: whether times can be converted
  converted_time = 247,             // TimeConversionResult
  low_power_emission = 248,         //
};
struct [[gnu::packed]] RhuneHostReport {
  HostReportKind kind;
  u8 payload[139];

  template <typename... Parts>
  static RhuneHostReport of(HostReportKind kind, const Parts&... parts) {
    RhuneHostReport report{kind, {}};
    u64 used = 0;
    const auto add = [&](const void* part, u64 size) {
      size = std::min(size, sizeof(RhuneHostReport::payload) - used);
      std::memcpy(report.payload + used, part, size);
      used += size;
    };
    (add(&parts, sizeof parts), ...);
    return report;
  }
  template <typename T>
  T as() const {
    T value;
    std::memcpy(&value, payload, sizeof value);
    return value;
  }
};
static_assert(sizeof(RhuneHostReport) == 143);

// The first bytes of a RhunePacketRecord, for reports that do not contain all of it.
template <u32 size>
struct RecordPrefix {
  explicit RecordPrefix(const RhunePacketRecord& record) { std::memcpy(bytes, &record, size); }
  u8 bytes[size];
};

struct [[gnu::packed]] RangeMeasurement {
  u8 kind;  // 0: a distance, 1: a time stamp (the radio's message kPeerTimestamp)
  u16 ticket;
  u64 time;  // in microseconds of the hub's clock
  RhunePacketRecord radio;
};
static_assert(sizeof(RangeMeasurement) == sizeof(RhuneHostReport::payload));

struct [[gnu::packed]] RhuneJobEvent {
  enum Event : u8 { started = 1, stopped, ranging, ended, destroyed };
  // Reasons why a session has ended. In other events, `reason` does not describe a failure.
  enum Reason : u8 { other = 0, completed = 3, wrong_sync_word = 4, sync_timeout = 5 };

  u16 ticket;
  u8 event;
  u8 reason;
  u8 unused[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
};

struct [[gnu::packed]] FutureConnectionEvent {
  u8 is_valid = 1;
  u16 ticket;
  u16 counter;
};
struct [[gnu::packed]] TimeConversionResult {
  RangingClock from, to;
  u64 given, result;
};
enum class KeyOperation : u8 { retrieve = 0, created = 1, changed = 2, set = 3, deleted = 4 };

struct [[gnu::packed]] RangingActivityReport {
  u64 time;
  u32 count = 0;
  // One for each job; bits 0 to 15: its ticket, 16 to 23: its kind, 24: whether its session is active.
  u32 entries[24] = {};
};

enum class RangingStatus : u16 {
  success = 1,
  radio_not_responding,
  time_sync_not_responding,
  radio_service_not_responding,
  radio_response_error,
  radio_event_error,
  request_not_valid,
  job_not_created,
  job_not_started,
  job_not_stopped,
  job_not_removed,
  job_not_found,
  task_not_spawned,
  update_not_scheduled,
  malformed_packet,
  malformed_response,
  malformed_event,
  malformed_state,
  malformed_time_sync,
  command_not_sent,
  wrong_size,
  bluetooth_time_sync_missing,
  radio_transport_error,
  key_based_ranging_failed,
  fira_ranging_failed,
  malformed_user_client,
};
enum class RangingErrorDetail : u16 {
  none = 0,
  null_payload,
  wrong_payload_size,
  invalid_type,
  unknown_report,
  task_not_created,
  task_not_run,
  task_not_added,
  suspend_not_sent,
  session_removal_not_sent,
  not_found,
  firmware_error,
  out_of_resources,
  time_not_converted,
  invalid_event_counter,
  fragment_error,
  no_exclusive_access,
  invalid_parameters,
  range_complete,
  invalid_job_state,
  key_not_retrieved,
};
struct [[gnu::packed]] RhuneErrorRecord {
  RangingStatus status;
  RangingErrorDetail detail = RangingErrorDetail::none;
  s64 arguments[3] = {};
  u8 has_ticket = 0;
  u16 ticket = 0;
  u8 has_code = 0;
  u32 code = ~0u;  // the radio's error code
};
static_assert(sizeof(RhuneErrorRecord) == 36);

enum class RadioPacketClass : u8 { response = 1, event = 2, time_sync = 3 };

struct [[gnu::packed]] EmulatedRadioPacket {
  u8 what;  // a RadioPacketClass minus 1
  u8 body[132];
};
static_assert(sizeof(EmulatedRadioPacket) == 133);
