#include "hub/ranging/link/service.h"

#include "hub/framework/patches.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/ranging/log.h"
#include "kernel/host/io_reporting.h"

namespace {
constinit RhuneService service;
}
SERVICE(ranging_transport, service);

IoStatus RhuneService::init(RunLoop& run_loop) {
  if (hub_patch_radio_disabled.read()) {
    HMX_log(kLogDebug, "RhuneService intentionally disabled!");
    return IoStatus::unsupported;
  }
  client_.init();
  transmit_.init<&RhuneService::sendPacket>(this);
  host_wake_.init<&RhuneService::_handleHostWakeInterruptEvent>(this);
  internal_.init<&RhuneService::_handleInternalFSMTransition>(this);
  receive_.init<&RhuneService::handleReceivedFrames>(this);
  chunk_done_.init<&RhuneService::downloadChunkDone>(this);
  response_timer_.init<&RhuneService::handleResponseTimeout>(this);
  for (KSQ_event_source* const source : std::initializer_list<KSQ_event_source*>{
           &transmit_, &host_wake_, &internal_, &receive_, &chunk_done_, &response_timer_})
    run_loop.addEventSource(*source);
  return HMXService::init(run_loop);
}

IoStatus RhuneService::start(RunLoop& run_loop) {
  flush_log_.setAction<&RadioLog::flush>(&log_, run_loop);
  state_ = State::waiting_for_radio;
  time_sync_.start();
  host_wake_.enable();
  register_counters();
  return IoStatus::ok;
}

IoStatus RhuneService::processCommand(u32 code, Bytes data, Writer& reply) {
  Reader reader(data);
  switch (code) {
    case kRadioNoOperation: return IoStatus::ok;
    case kLoadRadioFirmware: return load(data);
    case kRadioWillReset: HMX_log(kLogDebug, "firmware is going to reset"); return IoStatus::ok;
    case kSendByRoute: return queueCommand(data, false);
    case kNotifyRadioReady: _fsmEnterState(State::running, {}); return IoStatus::ok;
    case kSynchroniseRadio: return time_sync_.startPulse();
    case kBeginBoot: return handle_begin_boot();
    case kSetRadioLogMemory: {
      const auto memory = reader.read<RadioLogMemory>();
      return reader.failed() ? HMX_failure(IoStatus::bad_argument) : log_.set_memory(memory);
    }
    case kSendToRadio: return queueCommand(data, true);
    case kReportClientStatus: {
      if (data.size() != sizeof(RadioClientStatus)) return HMX_failure(IoStatus::bad_argument);
      client_status_ = reader.read<RadioClientStatus>().is_open;
      HMX_log(kLogDebug, "user client connection status %d", client_status_);
      publish(kRadioClientChanged, 0, data);
      return IoStatus::ok;
    }
    default: return HMXService::processCommand(code, data, reply);
  }
}

IoStatus RhuneService::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kRadioStatus: {
      RadioStatusWord status;
      if (const IoStatus answer = readStatus(status); answer != IoStatus::ok) return answer;
      const struct [[gnu::packed]] {
        u16 status;
        State state;
      } value{static_cast<u16>(status.word), state_};
      return HMX_reply(out, value);
    }
    case kRadioRoutes: return HMX_reply(out, routes_);
    case kLogCapture: return HMX_reply(out, log_.is_captured);
    case kMonitoredEndpointMask: return HMX_reply(out, monitored_);
    case kLastTimeSync: return HMX_reply(out, time_sync_.last_sync());
    default: break;
  }
  const IoStatus status = HMXService::getProperty(key, out, client);
  return status == IoStatus::unsupported ? read_field(key, out) : status;
}

namespace {
// Properties that are read from the radio's registers. Only the first of them can be written.
struct RadioRegisterProperty {
  u32 key;
  u16 index;
  // Position in the register; properties of more than 32 bits are several whole registers.
  u8 first_bit, bits;
  u8 size;  // size of the property in bytes
};
constexpr RadioRegisterProperty kRadioRegisterProperties[] = {
    {214, 16, 0, 1, 4}, {215, 14, 0, 64, 8},  {208, 3, 0, 16, 2}, {209, 3, 16, 16, 2},
    {210, 4, 0, 64, 8}, {211, 6, 0, 255, 32}, {216, 2, 9, 1, 1},  {217, 2, 10, 1, 1},
    {218, 2, 7, 2, 1},  {219, 2, 0, 7, 1},    {221, 2, 24, 8, 2},
};
constexpr u32 kRegister16Property = 214, kRegister14Property = 215;
}  // namespace

IoStatus RhuneService::read_field(u32 key, Writer& out) {
  const auto field = std::ranges::find(kRadioRegisterProperties, key, &RadioRegisterProperty::key);
  if (field == std::end(kRadioRegisterProperties)) return IoStatus::unsupported;
  RadioStatusWord status;
  if (const IoStatus answer = readStatus(status); answer != IoStatus::ok) return answer;
  if (!status.stage) return IoStatus::not_ready;
  constexpr u32 kRegister = 32;
  std::array<u32, 8> registers{};
  const u64 size = field->bits > kRegister ? field->size : sizeof(u32);
  const IoStatus answer =
      client_.read(field->index, std::as_writable_bytes(std::span(registers)).first(size));
  if (answer != IoStatus::ok) return answer;
  if (field->bits <= kRegister) {
    const u64 mask = (u64{1} << field->bits) - 1;
    registers[0] = registers[0] >> field->first_bit & mask;
  }
  return out.write(registers.data(), field->size) ? IoStatus::ok : IoStatus::bad_argument;
}

IoStatus RhuneService::setProperty(u32 key, Bytes data, Client) {
  Reader reader(data);
  switch (key) {
    case kRegister16Property: {
      const u32 on = reader.read<u32>();
      if (reader.failed() || on > 1) return HMX_failure(IoStatus::bad_argument);
      return writeRegister(16, on);
    }
    case kRegister14Property:
      return data.size() == 8 ? client_.write(14, data) : HMX_failure(IoStatus::bad_argument);
    case kRadioRoutes: {
      const auto [endpoint, route] = reader.read<RadioRoute>();
      if (reader.failed() || reader.remaining() || endpoint >= kEndpointCount)
        return HMX_failure(IoStatus::bad_argument);
      routes_[endpoint] = route;
      return IoStatus::ok;
    }
    case kLogCapture:
      if (data.empty()) return HMX_failure(IoStatus::bad_argument);
      log_.is_captured = reader.read<u8>();
      flush_log_.request();
      return IoStatus::ok;
    case kMonitoredEndpointMask: {
      const u16 mask = reader.read<u16>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      monitored_ = mask;
      HMX_log(kLogDebug, "setting interface monitor mask to 0x%x", mask);
      return IoStatus::ok;
    }
    default: return IoStatus::not_found;
  }
}

void RhuneService::publish(RadioReport type, u32 flags, Bytes payload) {
  HMX_service_publish(record, type, flags, HMX_get_time(), payload);
}
void RhuneService::publish_state(RadioState state, u32 flags) {
  publish(kRadioState, flags, bytes_of(state));
}

void RhuneService::register_counters() {
  const auto byte = [](void* counter) -> u64 { return *static_cast<u8*>(counter); };
  const auto word = [](void* counter) -> u64 { return *static_cast<u32*>(counter); };
  const auto element = [](void* counters, u32 index) -> u64 { return static_cast<u32*>(counters)[index]; };
  const auto errors = [&](RadioPacketError error) { return &counters_.errors[static_cast<u32>(error)]; };
  KSQ_ioreport_channel channel{
      .id = reinterpret_cast<u64>(this) << 32, .group = "RhuneService", .category = 2};
  const auto add = [&](const char* name, u64 unit, KSQ_ioreport_value read, void* counter) {
    channel.name = name;
    channel.unit = unit;
    ignore(_ksq_ioreport_add_simple(&channel, read, counter));
    channel.id += u64{1} << 32;
  };
  const auto add_array = [&](const char* name, u32* counters) {
    channel.name = name;
    channel.count = kEndpointCount;
    ignore(_ksq_ioreport_add_array(&channel, element, counters));
    channel.id += u64{1} << 32;
  };
  using enum RadioPacketError;
  add("RX_Trnsprt_Err", kUnitCount, byte, errors(wrong_response_flag));
  add("RX_Magic_Err", kUnitCount, byte, errors(wrong_magic));
  add("RX_Msg_Lrg", kUnitCount, byte, errors(too_long));
  add("RX_CRC_Err", kUnitCount, byte, errors(wrong_checksum));
  add("RX_Oth_Err", kUnitCount, byte, errors(other));
  add("NULL_Pkt_Cnt", kUnitCount, byte, &counters_.empty);
  add("Rsp_TO", kUnitCount, byte, &counters_.timeouts);
  add("Rsp_Seq_Msmtch", kUnitCount, byte, &counters_.wrong_answers);
  add_array("Pkts_Tx", counters_.sent);
  add_array("Rsp_Rx", counters_.responses);
  add_array("Evt_Rx", counters_.events);
  add("UC_Open", 0, byte, &client_status_);
  add("Log_Curr_SRAM", kUnitBytes, word, &log_.buffered_bytes);
  add("Log_Tot_DRAM", kUnitBytes, word, &log_.flushed);
  add("Log_Drpd_QFul", kUnitBytes, word, &log_.dropped);
}
