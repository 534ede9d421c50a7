// "HMXApp": what the host asks of the image as a whole.
#include <array>

#include "hub/framework/endpoints/table.h"
#include "hub/framework/services/table.h"
#include "kernel/boot/version.h"
#include "kernel/power/power.h"

namespace {
class FervonApp final : public HMXService {
 public:
  IoStatus start(RunLoop& run_loop) override {
    wake_.init<&FervonApp::wake_host>(this);
    run_loop.addEventSource(wake_);
    return IoStatus::ok;
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    if (key == kVersion) return write_version(out), IoStatus::ok;
    if (key == kEndpoints) return write_endpoints(out), IoStatus::ok;
    return HMXService::getProperty(key, out, client);
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    return key == kKeepAwake ? keep_awake(Reader(data)) : HMXService::setProperty(key, data, client);
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    Reader reader(data);
    switch (code) {
      case kEcho: out.write_part(data.data(), data.size()); return IoStatus::ok;
      case kWakeHostLater: {
        const u32 seconds = reader.read<u32>();
        if (reader.failed()) return IoStatus::bad_argument;
        wake_.after(u64{seconds} * 1'000'000);
        return IoStatus::ok;
      }
      case kAskOther: return ask_other(reader, out);
      default: return HMXService::processCommand(code, data, out);
    }
  }

 private:
  enum Property : u32 { kKeepAwake = 44, kEndpoints = 227 };
  enum Command : u32 { kEcho = 0, kWakeHostLater = 33, kAskOther = 39 };

  static void write_version(Writer& out) {
    constexpr std::string_view kKernel = "Kessa: ", kClient = " - Client: ";
    for (const std::string_view text : {kKernel, std::string_view(__ksq_version_string), kClient,
                                        std::string_view(KSQ_client_version_string)})
      out.write_part(text.data(), text.size());
  }

  static void write_endpoints(Writer& out) {
    struct Entry {
      std::array<char, 16> name{};
      EndpointKind kind;
      u32 has_statistics = 0;
      std::array<u32, 6> counters{};
    };
    static_assert(sizeof(Entry) == 48);
    for (const HMXEndpoint* const endpoint : all_endpoints()) {
      Entry entry{.kind = endpoint->kind};
      std::string_view(endpoint->name).copy(entry.name.data(), entry.name.size() - 1);
      EndpointStatistics counted;
      entry.has_statistics = endpoint->getStatistics(counted);
      entry.counters = {counted.written,     counted.kept,     counted.replays,
                        counted.not_written, counted.not_kept, counted.not_replayed};
      if (!out.write(entry)) return;
    }
  }

  IoStatus keep_awake(Reader data) {
    const u32 value = data.read<u32>();
    if (data.failed() || data.left() || value > 2) return IoStatus::bad_argument;
    if (value == 2) return IoStatus::unsupported;
    if (keeps_awake_ != value) _ksq_power_hold_update(keeps_awake_ = value);
    return IoStatus::ok;
  }

  // On behalf of the host, of a service that it may have no endpoint for.
  IoStatus ask_other(Reader& reader, Writer& out) {
    enum Operation : u32 { kGet, kSet, kCall };
    const u32 id = reader.read<u32>(), operation = reader.read<u32>(), code = reader.read<u32>();
    if (reader.failed()) return IoStatus::bad_argument;
    ServiceRecord* const service = HMX_service_find_by_id(id);
    if (!service) return IoStatus::no_device;
    const Bytes data = reader.take(reader.left());
    switch (operation) {
      case kGet: return HMX_service_get_property(service, code, out, endpoint);
      case kSet: return HMX_service_set_property(service, code, data, endpoint);
      case kCall: return HMX_service_call(service, code, data, out, endpoint);
      default: return IoStatus::bad_argument;
    }
  }

  void wake_host() {
    constexpr u16 kScheduled = 1;
    constexpr char kText[] = "\0scheduled wake";
    HMX_service_publish(record, kScheduledWake, wake_host_for(kScheduled), HMX_get_time(), bytes_of(kText));
  }

  TimerRunLoopEventSource wake_{};
  bool keeps_awake_ = false;
};

constinit FervonApp application;
}  // namespace

SERVICE(application, application);
