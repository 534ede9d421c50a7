// Service "baseband": sends and receives frames of the cellular baseband, for the services that communicate with it and
// for tests of the link.
#include <algorithm>
#include <cstring>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/patches.h"
#include "hub/framework/run_loops/pin_source.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/links/baseband/link.h"
#include "hub/links/baseband/statistics.h"
#include "hub/links/baseband/trace.h"
#include "hub/motion/core/sideband_packet.h"
#include "kernel/core/interrupts.h"

namespace {
// Marks a packet after which the link may sleep sooner (kShortIdleDelay). Other services set this bit in the `flags` of
// writeData() and of reports. In the frame for the baseband, it becomes bit 0 of BasebandFrameHeader::flags.
constexpr u32 kAllowsEarlySleepFlag = 4;

class UartBasebandService final : public HMXService {
 public:
  constexpr UartBasebandService(UartBasebandLink& link, u16 line)
      : link_(link), has_line_(line != kNoInterruptLine), line_(line, kInterruptPinConfiguration) {}

  IoStatus init(RunLoop& main) override;
  IoStatus start(RunLoop& main) override;
  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus writeData(u32 flags, Bytes data, Client client, const WriteReply* reply) override;

 private:
  static constexpr u16 kNoInterruptLine = 0xFFFF;
  static constexpr u32 kInterruptPinConfiguration = KSQ_PIN_CHANGES | 4 << 9;
  static constexpr u64 kMaxPrefixLength = 32, kMaxAnswerSize = 16;
  static constexpr u32 kChannelProperty = 0x101'0000;

  // A service that communicates with the baseband, and its callback for the next answer.
  struct RequestingService {
    ServiceRecord* service = nullptr;
    WriteReply reply{};
    bool has_lost_request = false;  // whether the baseband has not received the last request

    bool has_client(Client client) const { return service && client == service->object; }
    bool answer(const UartBasebandPacket& packet);
  };

  // The latest value of one kind of report from the motion service. It waits until it has been sent, or is replaced by
  // a newer value.
  struct State {
    struct Report {
      Bytes payload() const { return bytes_of(packet).first(size); }

      SidebandPacket packet{};
      u64 size = 0;  // 0: no value yet
      bool allows_early_sleep = false;
    };

    Report newest{};
    bool is_waiting = false;
    StoredPacket<64> packet;
  };

  UartBasebandPacket* claim_packet();  // null if all packets are in use
  template <typename... Parts>
  IoStatus send(UartBasebandPacket* packet, UartBasebandPacket::Completion completion, u8 type,
                bool allows_early_sleep, const Parts&... parts);
  template <typename... Parts>
  IoStatus sendPacket(u8 type, bool allows_early_sleep, const Parts&... parts) {
    return send(claim_packet(), {}, type, allows_early_sleep, parts...);
  }
  template <typename... Parts>
  void send_answer(u8 type, bool allows_early_sleep, const Parts&... parts);
  IoStatus send_request(RequestingService& requester, u8 type, u32 flags, Bytes data,
                        const WriteReply* reply);
  IoStatus send_on_behalf_of_host(u8 type, Bytes data);
  IoStatus set_wake_command_prefix(Bytes data);
  IoStatus set_quiesced(bool on);
  IoStatus set_coexistence(u32 setting);

  void await_packet();
  static void on_packet(void* service, IoStatus status, UartBasebandPacket& packet);
  void dispatch(const UartBasebandPacket& packet);
  static void answerQvra(void* service, u64, Bytes answer, u32 flags);

  static void forwardQvraReport(void* service, const HMX_report& report);
  void store_report(const State::Report& report);
  void send_pending_state_reports();
  static void on_state_sent(void* service, IoStatus status, UartBasebandPacket& packet);

  void lineChanged();
  void quiesce();
  void resume();

  UartBasebandLink& link_;
  StoredPacket<256> received_;
  StoredPacket<64> link_command_;
  StoredPacket<256> sent_[2];
  StoredPacket<256> answer_;  // reserved for answers, so that other traffic cannot block them
  State states_[3];
  std::array<std::byte, kMaxPrefixLength> prefix_storage_{};
  Bytes prefix_;

  RequestingService motion_, ranging_;
  u32 ranging_request_ = 0;          // the last request of the ranging service
  BasebandStatistics statistics_{};  // packet counters are changed with interrupts masked

  const bool has_line_;
  GpioRunLoopEventSource line_;

  u32 packets_ = 0;
  u32 gyroscope_coexistence_ = 0;
  std::array<std::byte, kMaxAnswerSize> probe_answer_{};
  u64 probe_answer_size_ = 0;
};

IoStatus UartBasebandService::init(RunLoop& main) {
  const IoStatus status = HMXService::init(main);
  if (status != IoStatus::ok) return HMX_failure(status);
  link_.start(main);
  return status;
}

IoStatus UartBasebandService::start(RunLoop& main) {
  const bool is_present = hub_patch_has_baseband.read();
  HMX_log(kLogDebug, "UartBasebandService start: baseband %s present", is_present ? "is" : "isn't");
  if (!is_present) {
    link_.setQuiesced(true);
    return IoStatus::no_device;
  }
  if (has_line_) {
    line_.init<&UartBasebandService::lineChanged>(this);
    main.addEventSource(line_);
    line_.enable();
  }
  return IoStatus::ok;
}

void UartBasebandService::systemReady(RunLoop&) {
  await_packet();
  link_.attach(received_, link_command_, prefix_);
  ignore(HMX_service_unregister_data_callback(record, HMX_endpoint_forward_report, endpoint, endpoint));
  motion_.service = HMX_service_find_by_name("qvra");
  if (motion_.service &&
      HMX_service_register_data_callback(motion_.service, forwardQvraReport, this, this) != IoStatus::ok)
    HMX_assert_fail_str("qvra");
  ranging_.service = HMX_service_find_by_name("rhune-supervisor");
  if (has_line_ && line_.is_high()) resume();
  HMX_log(kLogDebug, "%s ready!!", "UartBasebandService");
}

// Called when the level of the line changes, which shows whether the baseband is switched on.
void UartBasebandService::lineChanged() {
  if (line_.is_high())
    resume();
  else
    quiesce();
}
void UartBasebandService::quiesce() {
  link_.setQuiesced(true);
  // Waiting answers and requests are discarded, because they would be outdated when the baseband is switched on again.
  // It then gets the newest states, since it has lost those that it had received.
  link_.cancel_packet(answer_);
  for (UartBasebandPacket& packet : sent_)
    if (packet.completion.function) link_.cancel_packet(packet);  // a request, not a packet of the host
  for (State& state : states_) {
    link_.cancel_packet(state.packet);
    state.is_waiting = state.newest.size;
  }
  for (RequestingService* const client : {&motion_, &ranging_}) {
    client->reply = {};
    client->has_lost_request = false;
  }
  ++statistics_.quiesces;
  statistics_.last_quiesce = HMX_get_time();
}
void UartBasebandService::resume() {
  link_.setQuiesced(false);
  send_pending_state_reports();
}

IoStatus UartBasebandService::getProperty(u32 key, Writer& out, Client client) {
  const auto of_link = [&](u32 link_key) {
    u32 value = 0;
    const IoStatus status = link_.getProperty(link_key, &value);
    return status == IoStatus::ok ? HMX_reply_u32(out, value) : status;
  };
  switch (key) {
    case kBasebandChannelData: return link_.getPropertyData(kChannelProperty, out);
    case kBasebandBaudRate: return of_link(UartStream::kUartBaudRate);
    case kBasebandStatistics:
      std::memcpy(statistics_.link, link_.counters().data(), sizeof statistics_.link);
      return HMX_reply(out, statistics_);
    case kBasebandQuiesced: return HMX_reply_u32(out, link_.isQuiesced());
    case kBasebandWakeCommandPrefix:
      return out.write(prefix_.data(), prefix_.size()) ? IoStatus::ok : IoStatus::bad_argument;
    case kBasebandWakeRetries: return of_link(UartBasebandLink::kWakeRetries);
    case kBasebandWakeTimeout: return of_link(UartBasebandLink::kWakeTimeout);
    case kBasebandGyroscopeCoexistence: return HMX_reply_u32(out, gyroscope_coexistence_);
    default: return HMXService::getProperty(key, out, client);
  }
}

IoStatus UartBasebandService::setProperty(u32 key, Bytes data, Client client) {
  switch (key) {
    case kBasebandChannelData: return link_.setPropertyData(kChannelProperty, data);
    case kBasebandStatistics:
      statistics_ = {};
      for (u32 i = 0; i < UartBasebandLink::kCounterCount; ++i)
        ignore(link_.setProperty(UartBasebandLink::kWakeAttemptCount + i, 0));
      return IoStatus::ok;
    case kBasebandWakeCommandPrefix: return set_wake_command_prefix(data);
    case kBasebandBaudRate:
    case kBasebandQuiesced:
    case kBasebandWakeRetries:
    case kBasebandWakeTimeout:
    case kBasebandGyroscopeCoexistence: break;
    default: return HMXService::setProperty(key, data, client);
  }
  Reader reader(data);
  const u32 value = reader.read<u32>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  switch (key) {
    case kBasebandBaudRate: return link_.setProperty(UartStream::kUartBaudRate, value);
    case kBasebandQuiesced: return set_quiesced(value);
    case kBasebandWakeRetries: return link_.setProperty(UartBasebandLink::kWakeRetries, value);
    case kBasebandWakeTimeout: return link_.setProperty(UartBasebandLink::kWakeTimeout, value);
    default: return set_coexistence(value);
  }
}

IoStatus UartBasebandService::set_wake_command_prefix(Bytes data) {
  if (data.size() > kMaxPrefixLength) return HMX_failure(IoStatus::bad_argument);
  std::ranges::copy(data, prefix_storage_.begin());
  prefix_ = Bytes(prefix_storage_).first(data.size());
  return IoStatus::ok;
}

// Quiesces or resumes the link for the host. Has no effect if the baseband has a line that controls this.
IoStatus UartBasebandService::set_quiesced(bool on) {
  if (has_line_) return IoStatus::ok;
  if (on)
    quiesce();
  else
    resume();
  HMX_log(kLogDebug, "UartBasebandService UartQuiesce %s", on ? "enabled" : "disabled");
  return IoStatus::ok;
}

IoStatus UartBasebandService::set_coexistence(u32 setting) {
  constexpr u32 kMotionProperty = 215;
  gyroscope_coexistence_ = setting;
  HMX_log(kLogDebug, "UartBasebandService BBGyroCoex %s", setting ? "enabled" : "disabled");
  return HMX_service_set_property(motion_.service, kMotionProperty, bytes_of(setting), this);
}

IoStatus UartBasebandService::processCommand(u32 code, Bytes data, Writer& out) {
  switch (code) {
    case kProbeBaseband: return send_on_behalf_of_host(kBasebandProbe, data);
    case kBasebandNoOperation: return IoStatus::ok;
    case kSendToBaseband:
      if (data.size() < 2) return HMX_failure(IoStatus::bad_argument);
      return send_on_behalf_of_host(std::to_integer<u8>(data[0]), data.subspan(1));
    case kGetProbeAnswer:
      if (!probe_answer_size_) return IoStatus::not_ready;
      if (!out.write(probe_answer_.data(), probe_answer_size_)) return IoStatus::bad_argument;
      probe_answer_size_ = 0;
      return IoStatus::ok;
    default: return HMXService::processCommand(code, data, out);
  }
}
IoStatus UartBasebandService::send_on_behalf_of_host(u8 type, Bytes data) {
  trace(BasebandPacketEvent::host_packet_received, link_.isQuiesced());
  return link_.isQuiesced() ? IoStatus::offline : sendPacket(type, false, data);
}

UartBasebandPacket* UartBasebandService::claim_packet() {
  const auto packet = std::ranges::find_if(sent_, [](UartBasebandPacket& each) { return each.claim(); });
  return packet == std::end(sent_) ? nullptr : packet;
}

// Sends a packet that the caller has claimed. Can be called from any thread and does not wait.
template <typename... Parts>
IoStatus UartBasebandService::send(UartBasebandPacket* packet, UartBasebandPacket::Completion completion,
                                   u8 type, bool allows_early_sleep, const Parts&... parts) {
  {
    const InterruptGuard off;
    ++statistics_.sent;
    ++statistics_.sent_by_type[baseband_packet_type_group(type)];
    statistics_.last_sent = HMX_get_time();
  }
  trace(BasebandPacketEvent::sent, type);
  if (!packet) return IoStatus::busy;
  packet->completion = completion;
  packet->init(type, allows_early_sleep);
  (packet->append(parts), ...);
  if (!packet->fits_in_frame()) {
    packet->complete(IoStatus::bad_argument);
    return HMX_failure(IoStatus::bad_argument);
  }
  packet->seal(static_cast<u8>(__atomic_add_fetch(&packets_, 1, __ATOMIC_RELAXED)));
  link_.send(*packet);
  return IoStatus::ok;
}

IoStatus UartBasebandService::writeData(u32 flags, Bytes data, Client client, const WriteReply* reply) {
  if (motion_.has_client(client)) return send_request(motion_, kBasebandMotion, flags, data, reply);
  if (!ranging_.has_client(client)) return IoStatus::unsupported;
  ranging_request_ = Reader(data).read<u32>();
  return send_request(ranging_, kBasebandCoexistence, flags, data, reply);
}

// Sends a request of another service to the baseband. Each service can have one unanswered request. A request that
// could not be sent is forgotten, so that it does not block the service's next request.
IoStatus UartBasebandService::send_request(RequestingService& requester, u8 type, u32 flags, Bytes data,
                                           const WriteReply* reply) {
  if (link_.isQuiesced()) return IoStatus::offline;
  if (requester.reply.function) return IoStatus::busy;
  const auto on_request_sent = [](void* context, IoStatus sent, UartBasebandPacket&) {
    RequestingService& sender = *static_cast<RequestingService*>(context);
    sender.has_lost_request = sent != IoStatus::ok;
    if (sender.has_lost_request) sender.reply = {};
  };
  const IoStatus status =
      send(claim_packet(), {on_request_sent, &requester}, type, flags & kAllowsEarlySleepFlag, data);
  if (status != IoStatus::ok) return status;
  requester.has_lost_request = false;
  if (reply) requester.reply = *reply;
  return status;
}

bool UartBasebandService::RequestingService::answer(const UartBasebandPacket& packet) {
  const WriteReply callback = std::exchange(reply, {});
  if (!callback.function) return false;
  callback.function(callback.context, callback.argument, packet.payload(),
                    packet.allows_early_sleep() ? kAllowsEarlySleepFlag : 0);
  return true;
}

void UartBasebandService::await_packet() {
  received_.completion = {on_packet, this};
  if (!received_.claim()) HMX_assert_fail_str("busy");
}
void UartBasebandService::on_packet(void* context, IoStatus status, UartBasebandPacket& packet) {
  UartBasebandService& service = *static_cast<UartBasebandService*>(context);
  const auto event = status == IoStatus::ok ? BasebandPacketEvent::received : BasebandPacketEvent::failed;
  trace(event, packet.type());
  trace_bytes(event, packet.frame());
  if (status == IoStatus::ok)
    service.dispatch(packet);
  else
    ++service.statistics_.receive_errors;
  service.await_packet();
  service
      .send_pending_state_reports();  // the baseband is awake now, so values that it has missed can be sent
}

void UartBasebandService::dispatch(const UartBasebandPacket& packet) {
  const u32 flags = packet.allows_early_sleep() ? kAllowsEarlySleepFlag : 0;
  const Bytes payload = packet.payload();
  ++statistics_.received;
  ++statistics_.received_by_type[baseband_packet_type_group(packet.type())];
  statistics_.last_received = HMX_get_time();
  switch (packet.type()) {
    case kBasebandCoexistence:
      if (!ranging_.answer(packet)) ignore(HMX_service_write_data(ranging_.service, flags, payload, this));
      return;
    case kBasebandMotion:
      ignore(HMX_service_write_data_with_reply(motion_.service, flags, payload, this, {answerQvra, this}));
      return;
    case kBasebandMotionAnswer: motion_.answer(packet); return;
    case kBasebandProbeAnswer:
      trace(BasebandPacketEvent::probe, packet.type(), packet.sequence());
      probe_answer_size_ = std::min(payload.size(), kMaxAnswerSize);
      std::ranges::copy(payload.first(probe_answer_size_), probe_answer_.begin());
      return;
    case kBasebandDiagnostics:
      if (payload.size() < 2 || payload[0] == std::byte{}) return;
      trace(BasebandPacketEvent::diagnostic_packet, std::to_integer<u32>(payload[0]),
            std::to_integer<u32>(payload[1]));
      return trace_bytes(BasebandPacketEvent::diagnostic_frame, packet.frame());
    case kBasebandReport:
      return HMX_service_publish(record, kInternalBasebandMessage, flags, HMX_get_time(), payload);
    case kBasebandProbe: {
      trace(BasebandPacketEvent::probe, packet.type(), packet.sequence());
      std::array<std::byte, 256> inverted;
      std::ranges::transform(payload, inverted.begin(), [](std::byte byte) { return ~byte; });
      return send_answer(kBasebandProbeAnswer, false, bytes_of(u32{0}),
                         Bytes(inverted).first(payload.size()));
    }
    default: return;
  }
}

// Sends an answer to the baseband. After the baseband was switched off, it does not expect the answer anymore.
template <typename... Parts>
void UartBasebandService::send_answer(u8 type, bool allows_early_sleep, const Parts&... parts) {
  if (link_.isQuiesced()) return;
  const IoStatus status =
      send(answer_.claim() ? &answer_ : claim_packet(), {}, type, allows_early_sleep, parts...);
  if (status == IoStatus::busy) ignore(HMX_failure(status));
}
void UartBasebandService::answerQvra(void* context, u64, Bytes answer, u32 flags) {
  static_cast<UartBasebandService*>(context)->send_answer(kBasebandMotionAnswer,
                                                          flags & kAllowsEarlySleepFlag, answer);
}

// Keeps the latest values of the motion service's reports. Called on that service's run loop.
void UartBasebandService::forwardQvraReport(void* context, const HMX_report& report) {
  if (report.header.type != kInternalBasebandMessage) return;
  if (report.payload.size() > sizeof(SidebandPacket)) return ignore(HMX_failure(IoStatus::bad_argument));
  State::Report stored{.size = report.payload.size(),
                       .allows_early_sleep = (report.flags & kAllowsEarlySleepFlag) != 0};
  std::ranges::copy(report.payload, writable_bytes_of(stored.packet).begin());
  UartBasebandService& service = *static_cast<UartBasebandService*>(context);
  service.run_loop->run([&service, stored] { service.store_report(stored); });
}

void UartBasebandService::store_report(const State::Report& report) {
  const auto place = std::ranges::find_if(states_, [&](const State& state) {
    return !state.newest.size || state.newest.packet.code == report.packet.code;
  });
  if (place == std::end(states_)) return ignore(HMX_failure(IoStatus::no_resources));
  place->newest = report;
  place->is_waiting = true;
  send_pending_state_reports();
}

// Sends the states that wait. Also repeats the ranging service's last request if the baseband has not received it,
// because the baseband would otherwise follow an earlier request.
void UartBasebandService::send_pending_state_reports() {
  if (link_.isQuiesced()) return;
  if (ranging_.has_lost_request)
    ignore(send_request(ranging_, kBasebandCoexistence, 0, bytes_of(ranging_request_), nullptr));
  for (State& state : states_) {
    if (!state.is_waiting || !state.packet.claim()) continue;
    state.is_waiting = false;
    ignore(send(&state.packet, {on_state_sent, this}, kBasebandReport, state.newest.allows_early_sleep,
                state.newest.payload()));
  }
}

// Called when a value has been sent or could not be sent. After a failure, the state's newest value waits to be sent.
void UartBasebandService::on_state_sent(void* context, IoStatus status, UartBasebandPacket& packet) {
  UartBasebandService& service = *static_cast<UartBasebandService*>(context);
  if (status == IoStatus::ok) return service.send_pending_state_reports();
  for (State& state : service.states_) state.is_waiting |= &state.packet == &packet;
}

constexpr u32 kBaudRate = 1'500'000;
constexpr u16 kInterruptLineNumber = 66;
constinit ShimUartDevice device(baseband_uart, 1, baseband_transmitter, baseband_receiver, baseband_pins);
constinit UartBasebandLink link(device, UartBasebandLink::kStartsQuiesced, kBaudRate);
constinit UartBasebandService baseband(link, kInterruptLineNumber);
}  // namespace

SERVICE(baseband, baseband);
