// Service "rhune": loads the firmware of the ultra-wideband radio, and then transports packets between the radio and
// its clients. The radio processes one command at a time. Its messages are published to the host, to the supervisor in
// this image, or to both; this depends on the route of their endpoint.
#pragma once
#include "common/value_ring.h"
#include "hub/framework/dram/event_source.h"
#include "hub/framework/run_loops/pin_source.h"
#include "hub/framework/services/reports.h"
#include "hub/ranging/link/client.h"
#include "hub/ranging/link/radio_log.h"
#include "hub/ranging/link/status.h"
#include "hub/ranging/link/time_sync.h"

class RhuneService final : public HMXService {
 public:
  IoStatus init(RunLoop& run_loop) override;
  IoStatus start(RunLoop& run_loop) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& reply) override;

 private:
  // Members that load the radio's firmware, implemented in boot.cpp.
  enum class State : u8 {
    off,
    waiting_for_radio,
    waiting_for_firmware,
    first_firmware_segment,
    first_firmware_segment_sent,
    first_firmware_segment_accepted,
    second_firmware_segment,
    second_firmware_segment_sent,
    second_firmware_segment_verified,
    starting_firmware,
    third_firmware_segment,
    third_firmware_segment_sent,
    running
  };
  enum class WakeReason { firmware_available, host_wake, internal };

  IoStatus readStatus(RadioStatusWord& status);
  IoStatus readRegister(u16 index, u32& value);
  IoStatus writeRegister(u16 index, u32 value);
  void _fsmHandleEvent(WakeReason cause, RadioStatusWord status);
  void _fsmEnterState(State state, RadioStatusWord status);
  void send_boot_command(RadioBootCommandCode command, u32 parameter = 0);
  void send_segment(u32 segment);
  void downloadChunkDone();
  void start_packet_mode();
  void _handleHostWakeInterruptEvent();
  void _handleInternalFSMTransition();
  bool detectReset();
  void handleReset();
  IoStatus load(Bytes firmware);
  IoStatus handle_begin_boot();

  // Members that exchange packets with the radio, implemented in packets.cpp.
  IoStatus queueCommand(Bytes request, bool has_route);
  void sendPacket();
  void keep_awake_for_answer(bool on);
  void finish_command();
  void handleResponseTimeout();
  void handleReceivedFrames();
  RadioPacketError process_frame(const RadioFrame& frame, u64 time);
  void reject_frame(RadioPacketError error, const RadioFrame& frame, u64 time);
  void deliver(const KessaOSPacket& packet, u8 route);
  void publishErrorRecord(RadioPacketError kind, u64 value, const RadioFrame& frame);
  bool is_monitored(u8 endpoint) const { return monitored_ >> endpoint & 1; }
  void publishMonitorRecord(u8 endpoint, bool is_sent, u64 time, Bytes packet);
  void discard_commands();

  IoStatus read_field(u32 key, Writer& out);
  void register_counters();

  void publish(RadioReport type, u32 flags, Bytes payload);
  void publish_state(RadioState state, u32 flags = 0);
  void send_to_host(RadioReport type, u32 flags, u64 time, std::span<const PayloadPart> payload);

  static constexpr u32 kWakeHostFlags = flags_to_wake_host(0x1C);
  static constexpr u32 kEndpointCount = KessaOSPacket::kEndpointCount;

  KessaOSClientHmxScm client_;
  RhuneTimesync time_sync_;
  RadioLog log_;
  RadioFirmware firmware_{};
  State state_ = State::off;
  bool has_reported_nonce_ = false;

  u8 routes_[kEndpointCount] = {kToHost, 0, kToHost, kToHub, kToHost, kToHost};
  u16 monitored_ = 0;  // bit mask of the endpoints whose packets are reported to the host
  // The radio is processing the first command; the others wait.
  ValueRing<RadioTransportRequest, 3> commands_;
  bool is_waiting_ = false;      // whether the answer to the first command has not arrived yet
  u16 sent_ = 0, expected_ = 0;  // next sequence numbers to send and to receive
  u8 answer_route_ = 0;          // route of the last command, whose answer may be late
  bool is_answered_ = true;

  struct Counters {
    u32 sent[kEndpointCount], responses[kEndpointCount], events[kEndpointCount];
    u8 errors[11];  // indexed by RadioPacketError
    u8 empty, timeouts, wrong_answers;
  };
  Counters counters_{};
  u8 client_status_ = 0;

  GpioRunLoopEventSource host_wake_{117, KSQ_PIN_RISES | 4 << 9};
  RunLoopEventSource internal_{}, chunk_done_{}, receive_{}, transmit_{};
  TimerRunLoopEventSource response_timer_{};
  DRAMRunLoopEventSource2 flush_log_;
};
