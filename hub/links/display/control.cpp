#include <algorithm>
#include <array>

#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/links/display/protocol.h"

namespace {
class PYXControl final : public HMXService {
 public:
  void systemReady(RunLoop& run_loop) override {
    HMX_log(kLogDebug, "%s service ready!!\n", "pyx-control");
    repetition_timer_.init<&PYXControl::repeat>(this);
    run_loop.addEventSource(repetition_timer_);
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    switch (key) {
      case kDisplayLinkEnable: return HMX_reply(out, is_enabled_);
      case kDisplayLinkMemory:
        return HMX_reply(out, DisplayLinkMemory{display_memory.address(), display_memory.size()});
      default: return HMXService::getProperty(key, out, client);
    }
  }
  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    switch (key) {
      case kDisplayLinkEnable: enable(); return IoStatus::ok;
      case kDisplayLinkMemory: return set_shared_memory(Reader(data));
      default: return HMXService::setProperty(key, data, client);
    }
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    HMX_os_log(kLogDebug, "[BEV:PYXControl] command 0x%x", code);
    const IoStatus status = run(code, data, out);
    HMX_os_log(kLogDebug, "[BEV:PYXControl] command 0x%x -> %x", code, static_cast<u32>(status));
    return status;
  }

  void endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPowerState power) override {
    if (&from == &display_endpoint && event == EndpointEvent::power) {
      if (power == HostPowerState::on) HMX_endpoint_send_record_descriptor(from, *record);
      if (power == HostPowerState::off) return;
    }
    HMXService::endpointNotificationCallback(from, event, power);
  }

  void handleMessage(HMX_command& command) override {
    constexpr u16 kResponseTo = 0x80;
    const bool is_echo =
        command.code == kPeerResponse && (command.packet.type & ~kResponseTo) == kDisplayTestPacketType;
    if (!is_echo) return HMXService::handleMessage(command);
    answered_ = command.packet.time;
    Reader payload(command.packet.payload);
    ignore(payload.read<IoStatus>());
    HMX_command_complete(
        command, processCommand(kDisplayEchoAnswer, payload.read_bytes(payload.remaining()), command.reply));
  }

 private:
  static constexpr u32 kMaxStoredDisplayEchoes = 5;

  IoStatus run(u32 code, Bytes data, Writer& out) {
    switch (code) {
      case kDisplayEchoRequest: return send(data);
      case kDisplayEchoAnswer: store_display_echo_answer(data); return IoStatus::ok;
      case kGetDisplayEchoes: return report(out);
      case kRepeatDisplayEcho: return start_repeated_echo(Reader(data));
      default: return HMXService::processCommand(code, data, out);
    }
  }

  void enable() {
    HMX_os_log(kLogDebug, "[BEV:PYXControl] enabling BEV-PYX Endpoint...");
    if (!display_memory.size()) return;  // the link cannot start before the host has provided its memory
    if (!std::exchange(is_enabled_, true)) display_endpoint.adapter.connect(*record, record->id);
    display_endpoint.start(HMX_main_runloop);
  }

  IoStatus set_shared_memory(Reader data) {
    const auto memory = data.read<DisplayLinkMemory>();
    if (data.failed() || data.remaining()) return HMX_failure(IoStatus::bad_argument);
    if (is_enabled_) return HMX_failure(IoStatus::error);
    if (!memory.address && !memory.size) return IoStatus::ok;
    if (!display_memory.set_peer_memory(memory.address, memory.size, 0))
      return HMX_failure(IoStatus::no_mapping);
    const u32 half = static_cast<u32>(memory.size / 2);
    display_endpoint.setQueueSizes({.transmit = half, .receive = half});
    return IoStatus::ok;
  }

  IoStatus send(Bytes data) {
    constexpr u32 kNoMeaning = 0;
    if (!is_enabled_) return HMX_failure(IoStatus::not_ready);
    if (echo_count_ == kMaxStoredDisplayEchoes) return HMX_failure(IoStatus::no_memory);
    echoes_[echo_count_] = {.sent = HMX_timebase_now()};
    const HMX_report_header header = HMX_report_header_init(
        kDisplayTestPacketType, sizeof kNoMeaning + data.size(), PacketCategory::command);
    const PayloadPart parts[] = {bytes_of(header), bytes_of(kNoMeaning), data};
    return display_endpoint.adapter.sendReport(*record, 0, 0, parts) ? IoStatus::ok
                                                                     : HMX_failure(IoStatus::no_space);
  }

  // Stores a received echo. If there is no free record left, the echo is ignored.
  void store_display_echo_answer(Bytes data) {
    if (echo_count_ == kMaxStoredDisplayEchoes) return;
    DisplayEcho& echo = echoes_[echo_count_++];
    const Bytes kept = data.first(std::min<u64>(data.size(), DisplayEcho::kMaxSize));
    echo.answered = std::exchange(answered_, 0);
    echo.received = HMX_timebase_now();
    echo.is_received = true;
    echo.size = static_cast<u8>(kept.size());
    std::ranges::copy(kept, std::as_writable_bytes(std::span(echo.data)).begin());
  }

  IoStatus report(Writer& out) {
    if (!echo_count_) return HMX_failure(IoStatus::no_data);
    const std::span echoes = std::span(echoes_).first(echo_count_);
    if (!out.write(echoes.data(), echoes.size_bytes())) return HMX_failure(IoStatus::no_space);
    echo_count_ = 0;
    return IoStatus::ok;
  }

  IoStatus start_repeated_echo(Reader data) {
    const auto repetition = data.read<RepeatDisplayEchoRequest>();
    if (data.failed() || data.remaining() || repetition.size > RepeatDisplayEchoRequest::kMaxSize)
      return HMX_failure(IoStatus::bad_argument);
    repetition_ = repetition;
    if (repetition_.mode == RepeatDisplayEchoRequest::kRepeatingMode) arm();
    return IoStatus::ok;
  }
  void arm() {
    if (!repetition_.left) return;
    --repetition_.left;
    const u32 first = std::exchange(repetition_.first_delay, 0);
    repetition_timer_.signal_after(first ? first : repetition_.period);
  }
  void repeat() {
    Writer no_answer({});
    const Bytes data = std::as_bytes(std::span(repetition_.data)).first(repetition_.size);
    ignore(HMX_service_call(record, repetition_.command, data, no_answer));
    if (repetition_.mode != RepeatDisplayEchoRequest::kRepeatingMode) return;
    if (repetition_.counter < repetition_.size) ++repetition_.data[repetition_.counter];
    arm();
  }

  bool is_enabled_ = false;
  // Results of the host's link tests, in which the display's coprocessor sends data back; the current test is last.
  std::array<DisplayEcho, kMaxStoredDisplayEchoes> echoes_{};
  u32 echo_count_ = 0;
  u64 answered_ = 0;  // time at which the display's coprocessor has sent the current echo
  RepeatDisplayEchoRequest repetition_{};
  TimerRunLoopEventSource repetition_timer_{};
};

constinit PYXControl control;
}  // namespace

SERVICE(display_control, control);
