// Reports are how data leaves a service: to other services, which have registered a callback, and to the host.
#pragma once
#include "common/link/packet.h"
#include "hub/framework/services/registry.h"

enum ReportFlag : u32 {
  kKeepForHost = 1 << 0,  // if it does not read
  kWakeHost = 1 << 1,     // bits 16-31: why
  kRingNow = 1 << 3,
  kWriteNow = 1 << 4,  // though it does not read
  kSampled = 1 << 7,   // types from 192 on
};
constexpr u32 wake_host_for(u16 reason) { return kWakeHost | u32{reason} << 16; }

using HMX_report_header = HubPacketHeader;
HMX_report_header HMX_report_header_init(u16 type, u64 length,
                                         PacketCategory category = PacketCategory::report, u16 tag = 0);
constexpr TransportHeader HMX_transport_header_init(u16 sequence, u64 time) {
  return {.sequence = sequence, .time = time};
}

struct HMX_report {
  ServiceRecord& from;
  const HMX_report_header& header;
  Bytes payload;
  u32 flags;
};

// On the publisher's thread, which may be any. It may publish and register in turn, but neither unregister nor wait.
using HMX_report_callback = void (*)(void* context, const HMX_report& report);
enum class CallbackKind : u16 { data, state };  // who hears of samples, and of how a sensor delivers them

// Registering the same again changes nothing. The owner is whoever the callback works for.
IoStatus HMX_service_register_callback(ServiceRecord* service, CallbackKind kind,
                                       HMX_report_callback callback, void* context, Client owner);
// When it returns, the callback does not run any more.
IoStatus HMX_service_unregister_callback(ServiceRecord* service, CallbackKind kind,
                                         HMX_report_callback callback, void* context, Client owner);
inline IoStatus HMX_service_register_data_callback(ServiceRecord* service, HMX_report_callback callback,
                                                   void* context, Client owner) {
  return HMX_service_register_callback(service, CallbackKind::data, callback, context, owner);
}
inline IoStatus HMX_service_unregister_data_callback(ServiceRecord* service, HMX_report_callback callback,
                                                     void* context, Client owner) {
  return HMX_service_unregister_callback(service, CallbackKind::data, callback, context, owner);
}

// To every data callback.
void HMX_service_publish(ServiceRecord* service, u16 type, u32 flags, u64 time, Bytes payload);
inline void HMX_service_publish_data(ServiceRecord* service, u32 flags, u64 time, Bytes payload) {
  HMX_service_publish(service, kSensorData, flags, time, payload);
}
// To those whose owners the filter lets pass.
using HMX_owner_filter = bool (*)(HMXService& service, Client owner);
void HMX_service_publish_filtered(ServiceRecord* service, u16 type, u32 flags, u64 time, Bytes payload,
                                  HMX_owner_filter filter);

// For services that choose themselves who gets which report. No callback is removed while a delivery is there.
class Delivery {
 public:
  Delivery();
  ~Delivery();
  Delivery(const Delivery&) = delete;

  void to_all(CallbackKind kind, const HMX_report& report, HMX_owner_filter filter = nullptr) const;
  bool to_owner(Client owner,
                const HMX_report& report) const;  // to his first data callback; false: he has none
};

// How often and how long a callback has run, in ticks.
struct CallbackLatency {
  u32 calls, longest;
  u64 total, start, end;
};
// Of the service's callbacks, the oldest first. How many of them there are.
u32 HMX_service_callback_latencies(const ServiceRecord& service, std::span<CallbackLatency> out);
