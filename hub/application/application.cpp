// Service "HMXApp": requests of the host that concern the image as a whole. It has its own run loop, because it calls
// all other services.
#include <algorithm>
#include <array>

#include "common/durations.h"
#include "hub/application/load_tests.h"
#include "hub/application/protocol.h"
#include "hub/framework/board/wake_line.h"
#include "hub/framework/devices.h"
#include "hub/framework/dram/deferred_call.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/run_loops/pulse_monitor.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/framework/timed_pin.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/systick.h"
#include "kernel/crash.h"
#include "kernel/image/version.h"
#include "kernel/power/power.h"

namespace {
constexpr std::string_view kSpeakerServices[] = {"arc", "btmspk"};
constexpr u32 kSpeakerStateSize = 32, kServiceDataRecordSize = 12;

void write_text(Writer& out, std::initializer_list<std::string_view> parts) {
  for (const std::string_view part : parts) out.write_as_much_as_fits(part.data(), part.size());
}

class FervonApp final : public HMXService {
 public:
  IoStatus init(RunLoop& main) override {
    constexpr u64 kStack = 4096;
    constexpr u32 kPriority = 15;
    run_loop = &run_loop_;
    run_loop_.init("HMXApp", nullptr, kStack, kPriority);
    wake_.init<&FervonApp::wake_host>(this);
    run_loop_.addEventSource(wake_);
    stop_.init<&FervonApp::stop_image>(this);
    run_loop_.addEventSource(stop_);
    dram_.init(run_loop_);
    return HMXService::init(main);
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    switch (key) {
      case kVersion: write_version(out); return IoStatus::ok;
      case kWakePinMask: return get_wake_pin_mask(out);
      case kSpeakerState: return get_speaker_state(out, client);
      case kForwardRecordsToServices: get_records_of_services(out, client); return IoStatus::ok;
      case kReserved213:
      case kReserved223: return IoStatus::unsupported;
      case kSensingMaxLatency:
      case kSensingDmaStatistics:
      case kSensingDmaHistory: {
        ServiceRecord* const sensing = HMX_service_find_by_name("cvl_comm");
        return sensing ? HMX_service_get_property(sensing, key, out, client) : IoStatus::ok;
      }
      case kRadioState: {
        ServiceRecord* const radio = HMX_service_find_by_name("nimbar");
        return radio ? HMX_service_get_property(radio, key, out, client) : IoStatus::not_found;
      }
      case kLogThreshold:
      case kLogThresholdAlias: return get_log_threshold(out);
      case kLogLevels: return out.remaining() < 3 ? IoStatus::bad_argument : HMX_reply(out, HMX_log_levels());
      case kEndpointList: write_endpoints(out); return IoStatus::ok;
      default: return HMXService::getProperty(key, out, client);
    }
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    Reader reader(data);
    switch (key) {
      case kKeepAwake: return keep_awake(reader);
      case kSpeakerState:
        for (const std::string_view name : kSpeakerServices)
          if (ServiceRecord* const speaker = HMX_service_find_by_name(name))
            ignore(HMX_service_set_property(speaker, key, data, client));
        return IoStatus::ok;
      case kForwardDataToService: {
        ServiceRecord* const service = HMX_service_find_by_id(reader.read<u32>());
        return service && service != record ? HMX_service_set_property(service, key, data, client)
                                            : IoStatus::no_device;
      }
      case kForwardRecordsToServices: return forward_records_to_services(reader, client);
      case kForwardCommandsToServices:
        return data.empty() ? HMX_failure(IoStatus::bad_argument) : IoStatus::unsupported;
      case kSensingDmaPowerOn:
      case kSensingDmaPowerOff: {
        ServiceRecord* const sensing = HMX_service_find_by_name("cvl_comm");
        return sensing ? HMX_service_set_property(sensing, key, data, client) : IoStatus::ok;
      }
      case kRadioState: {
        ServiceRecord* const radio = HMX_service_find_by_name("nimbar");
        return radio ? HMX_service_set_property(radio, key, data, client) : IoStatus::not_found;
      }
      case kLogThreshold:
      case kLogThresholdAlias: return set_log_threshold(reader);
      case kCorePower: return update_core_power_requests(reader);
      case kReserved222:
        return data.size() == sizeof(u32) ? IoStatus::unsupported : HMX_failure(IoStatus::bad_argument);
      case kLogLevels: return set_log_levels(reader);
      case kWatchdogsOff: return set_watchdogs(reader);
      default: return HMXService::setProperty(key, data, client);
    }
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    Reader reader(data);
    switch (code) {
      case kEcho: out.write_as_much_as_fits(data.data(), data.size()); return IoStatus::ok;
      case kStopImageAfterDelay: return arm(stop_, reader);
      case kWakeHostAfterDelay: return arm(wake_, reader);
      case kKeepDramPowered: {
        const u32 after = reader.read<u32>(), duration = reader.read<u32>();
        if (reader.failed() || duration > DramPowerHolder::kMaxHoldSeconds) return IoStatus::bad_argument;
        dram_.hold(after, duration);
        return IoStatus::ok;
      }
      case kDrivePin: return drive_pin(reader, out);
      case kReadPin: return read_pin(reader, out);
      case kRunPulseMonitorTest: HMX_test_pulse_monitor(); return IoStatus::ok;
      case kSelectLoadTests: return select_load_tests(reader);
      case kForwardRequest: return forward_request(reader, out);
      case kMeasureClock: return HMX_reply(out, HMX_measure_core_clock());
      case kStartCpuLoad: return start_cpu_load(reader);
      case kHoldWakeLine: {
        if (data.empty()) return HMX_failure(IoStatus::bad_argument);
        HMX_board_wake_line_request(kHostHoldsWakeLine, reader.read<u32>());
        return IoStatus::ok;
      }
      case kLogReadyMessage:
        if (data.empty()) return HMX_failure(IoStatus::bad_argument);
        for (u8 left = reader.read<u8>(); left-- > 0;) HMX_os_log(kLogDebug, "===( BEV IS READY )===");
        return IoStatus::ok;
      case kStopImage: stop_with_message(data);
      default: return HMXService::processCommand(code, data, out);
    }
  }

 private:
  // Writes a text with a terminating zero, which is not part of the answer's size.
  static void write_version(Writer& out) {
    if (!out.remaining()) return;
    Writer text(out.free_space().first(out.remaining() - 1));
    write_text(text, {"Kessa: ", __ksq_version_string, " - Client: ", KSQ_client_version_string,
                      "\nModules:\n    ", KSQ_client_version_string, "\n\n"});
    out.skip(text.used());
    out.free_space()[0] = 0;
  }

  // Writes the mask of the pin that wakes the host. The rest of the answer is filled with zeros.
  static IoStatus get_wake_pin_mask(Writer& out) {
    u32 mask;
    if (out.remaining() <= sizeof mask) return IoStatus::bad_argument;
    HMX_board_wake_line_mask(&mask);
    out.write(mask);
    std::ranges::fill(out.free_space(), 0);
    out.skip(out.remaining());
    return IoStatus::ok;
  }

  static IoStatus get_speaker_state(Writer& out, Client client) {
    if (out.remaining() < std::size(kSpeakerServices) * kSpeakerStateSize) return IoStatus::bad_argument;
    for (const std::string_view name : kSpeakerServices) {
      const std::span<u8> window = out.free_space().first(kSpeakerStateSize);
      std::ranges::fill(window, 0);
      Writer answer(window);
      if (ServiceRecord* const speaker = HMX_service_find_by_name(name))
        ignore(HMX_service_get_property(speaker, kSpeakerState, answer, client));
      out.skip(kSpeakerStateSize);
    }
    return IoStatus::ok;
  }

  void get_records_of_services(Writer& out, Client client) const {
    for (ServiceRecord* const service : HMX_lookup_table()) {
      if (service == record) continue;
      std::array<u8, kServiceDataRecordSize> answer;
      Writer answered(answer);
      const IoStatus status = HMX_service_get_property(service, kForwardRecordsToServices, answered, client);
      if (status == IoStatus::ok && answered.used() == answer.size() && !out.write(answer)) return;
    }
  }

  IoStatus forward_records_to_services(Reader& records, Client client) const {
    while (records.remaining()) {
      const Bytes data = records.read_bytes(kServiceDataRecordSize);
      if (data.empty()) return HMX_failure(IoStatus::bad_argument);
      ServiceRecord* const service = HMX_service_find_by_id(Reader(data).read<u32>());
      if (!service) return HMX_failure(IoStatus::no_device);
      if (service == record) return HMX_failure(IoStatus::not_privileged);
      const IoStatus status = HMX_service_set_property(service, kForwardRecordsToServices, data, client);
      if (status != IoStatus::ok) return HMX_failure(status);
    }
    return IoStatus::ok;
  }

  static IoStatus get_log_threshold(Writer& out) {
    if (out.remaining() <= sizeof(u32)) return IoStatus::bad_argument;
    const LogCoalescer* const log = HMX_log_coalescer();
    return log ? HMX_reply_u32(out, log->threshold) : IoStatus::unsupported;
  }
  static IoStatus set_log_threshold(Reader& data) {
    const u32 threshold = data.read<u32>();
    if (data.failed()) return HMX_failure(IoStatus::bad_argument);
    LogCoalescer* const log = HMX_log_coalescer();
    if (!log) return IoStatus::unsupported;
    if (threshold > log->bytes.capacity) return IoStatus::error;
    log->threshold = threshold;
    if (!log->sink && log->used_bytes() >= threshold) KSQ_log_consumer.notify();
    return IoStatus::ok;
  }
  static IoStatus set_log_levels(Reader& data) {
    constexpr u8 kLowest = 3, kHighest = 7;
    const auto levels = data.read<LogLevels>();
    if (data.failed()) return HMX_failure(IoStatus::bad_argument);
    if (levels.awake < kLowest || levels.asleep < levels.awake || levels.asleep > kHighest)
      return IoStatus::bad_argument;
    HMX_set_log_levels(levels);
    return IoStatus::ok;
  }

  static void write_endpoints(Writer& out) {
    std::ranges::fill(out.free_space(), 0);  // so that an empty name follows the last endpoint
    for (const HMXEndpoint* const endpoint : all_endpoints()) {
      EndpointInfo entry{.kind = static_cast<u32>(endpoint->kind)};
      std::string_view(endpoint->name).copy(entry.name, sizeof entry.name - 1);
      EndpointStatistics counted;
      entry.has_statistics = endpoint->getStatistics(counted);
      entry.written = counted.written;
      entry.not_written = counted.not_written;
      entry.stored = counted.stored;
      entry.not_stored = counted.not_stored;
      entry.replays = counted.replays;
      entry.not_replayed = counted.not_replayed;
      if (!out.write(entry)) return;
    }
  }

  IoStatus keep_awake(Reader data) {
    const u32 value = data.read<u32>();
    if (data.failed() || data.remaining() || value > 2) return IoStatus::bad_argument;
    if (value == 2) return IoStatus::unsupported;
    if (std::exchange(keeps_processor_awake_, value) != value) _ksq_power_hold_update(value);
    return IoStatus::ok;
  }

  IoStatus update_core_power_requests(Reader& data) {
    constexpr u32 kThisCore = 1;
    const u32 core = data.read<u32>(), on = data.read<u32>();
    if (data.failed() || core != kThisCore) return HMX_failure(IoStatus::bad_argument);
    if (on || core_power_) {
      core_power_ += on ? 1 : -1;
      _ksq_power_hold_update(on);
    }
    HMX_os_log(kLogDebug, "Seting BEV_CPU power state: %d [count=%d]", on, core_power_);
    return IoStatus::ok;
  }

  static IoStatus set_watchdogs(Reader& data) {
    const bool are_off = data.read<u32>();
    if (data.failed()) return IoStatus::bad_argument;
    HMX_systick_service().pause(!are_off, kHostTestMode);
    HMX_pulse_monitor_set(are_off);
    return IoStatus::ok;
  }

  static IoStatus arm(TimerRunLoopEventSource& timer, Reader& data) {
    const u32 seconds = data.read<u32>();
    if (data.failed()) return IoStatus::bad_argument;
    timer.signal_after(seconds * kSecond);
    return IoStatus::ok;
  }

  static IoStatus drive_pin(Reader& data, Writer& out) {
    const u8 pin = data.read<u8>(), level = data.read<u8>();
    if (data.failed()) return IoStatus::bad_argument;
    if (KSQ_ST_IS_ERROR(pins.configure(pin, KSQ_PIN_OUTPUT | 0x800, nullptr))) return IoStatus::error;
    u64 times[2] = {HMX_get_time()};
    ignore(HMX_gpio_pin_write_timed(pin, level != 0, &times[1]));
    return HMX_reply(out, times);
  }
  static IoStatus read_pin(Reader& data, Writer& out) {
    const u8 pin = data.read<u8>();
    u8 level = 0;
    if (data.failed() || KSQ_ST_IS_ERROR(pins.get_level(pin, &level))) return IoStatus::bad_argument;
    return HMX_reply(out, level);
  }

  // Takes a bit mask of load tests. Starts or stops each test whose bit has changed.
  IoStatus select_load_tests(Reader& data) {
    enum LoadTest : u32 { kSuspendServices = 1, kKeepDramOn = 2, kKeepCoreAwake = 4 };
    const u32 wanted = data.read<u32>();
    if (data.failed()) return IoStatus::bad_argument;
    const u32 changed = std::exchange(stress_, wanted) ^ wanted;
    if (changed & kSuspendServices) set_all_services_suspended(wanted & kSuspendServices);
    if (changed & kKeepDramOn) keep_dram_on(wanted & kKeepDramOn);
    if (changed & kKeepCoreAwake) ignore(keep_awake(Reader(bytes_of(u32{(wanted & kKeepCoreAwake) != 0}))));
    return IoStatus::ok;
  }
  // Suspends or resumes all services that support it. A service may depend on earlier ones, so they are suspended in
  // reverse order.
  static void set_all_services_suspended(u32 on) {
    const auto services = HMX_lookup_table();
    const auto set = [on](ServiceRecord* service) {
      u8 answer[sizeof on];
      Writer is_suspended(answer);
      if (HMX_service_get_property(service, kSuspended, is_suspended, nullptr) == IoStatus::ok)
        ignore(HMX_service_set_property(service, kSuspended, bytes_of(on), nullptr));
    };
    if (on)
      std::for_each(services.rbegin(), services.rend(), set);
    else
      std::for_each(services.begin(), services.end(), set);
  }
  void keep_dram_on(bool on) {
    if (on) {
      dram_power_domain.set_watchdog_enabled(false);
      dram_.request_dram();
    } else {
      HMX_dram_call_finish();
      dram_power_domain.set_watchdog_enabled(true);
    }
  }

  // Forwards a request of the host to any service, even one without an endpoint to the host.
  IoStatus forward_request(Reader& reader, Writer& out) {
    const u32 id = reader.read<u32>();
    const auto operation = reader.read<ServiceOperation>();
    const u32 code = reader.read<u32>();
    if (reader.failed()) return IoStatus::bad_argument;
    ServiceRecord* const service = HMX_service_find_by_id(id);
    if (!service) return IoStatus::no_device;
    const Bytes data = reader.read_bytes(reader.remaining());
    switch (operation) {
      case ServiceOperation::get: return HMX_service_get_property(service, code, out, endpoint);
      case ServiceOperation::set: return HMX_service_set_property(service, code, data, endpoint);
      case ServiceOperation::
          call:  // kForwardRequest must not call itself: nested calls would overflow the stack
        if (service == record && code == kForwardRequest) return HMX_failure(IoStatus::not_privileged);
        return HMX_service_call(service, code, data, out, endpoint);
      default: return IoStatus::bad_argument;
    }
  }

  IoStatus start_cpu_load(Reader& data) {
    const u32 period = data.read<u32>(), duration = data.read<u32>(), is_masked = data.read<u32>();
    if (data.failed()) return IoStatus::bad_argument;
    spinner_.stop();
    if (!period) return IoStatus::ok;
    const Bytes name = data.read_bytes(data.remaining());
    const std::string_view text(reinterpret_cast<const char*>(name.data()), name.size());
    ServiceRecord* const service = HMX_service_find_by_name(text.substr(0, text.find('\0')));
    if (!service) return HMX_failure(IoStatus::not_found);
    spinner_.start(*service, period, duration, is_masked);
    return IoStatus::ok;
  }

  void wake_host() {
    constexpr u16 kScheduled = 1;
    constexpr char kText[] = "\0scheduled wake";
    HMX_service_publish(record, kScheduledWake, flags_to_wake_host(kScheduled), HMX_get_time(),
                        bytes_of(kText));
  }
  [[noreturn]] void stop_image() { KSQ_abort("scheduled panic"); }
  [[noreturn]] static void stop_with_message(Bytes text) {
    const bool is_text = !text.empty() && text.back() == std::byte{};
    KSQ_abort("user panic: %s", is_text ? reinterpret_cast<const char*>(text.data()) : "<unknown>");
  }

  RunLoop run_loop_;
  TimerRunLoopEventSource wake_{}, stop_{};
  DramPowerHolder dram_;
  CpuLoadGenerator spinner_;
  u32 core_power_ = 0, stress_ = 0;
  bool keeps_processor_awake_ = false;
};

constinit FervonApp application;
}  // namespace

SERVICE(application, application);
