// Services send data as reports: to other services that have registered a callback, and to the host.
#pragma once
#include "common/link/packet.h"
#include "hub/framework/services/registry.h"
#include "hub/framework/time.h"

enum ReportFlag : u32 {
  kKeepForHost = 1 << 0,  // if the host does not read at the moment, store the report and send it later
  kWakeHost = 1 << 1,     // wake the host; bits 16-31 are the reason
  kNotifyNow = 1 << 3,
  kWriteNow = 1 << 4,  // write the report to the host's ring immediately, even if the host does not read
  kIsSensorSample = 1 << 7,  // marks sensor samples; added automatically for report types from 192 on
};
constexpr u32 flags_to_wake_host(u16 reason) { return kWakeHost | u32{reason} << 16; }

using HMX_report_header = HubPacketHeader;
HMX_report_header HMX_report_header_init(u16 type, u64 length,
                                         PacketCategory category = PacketCategory::report, u16 tag = 0,
                                         u64 time = HMX_get_time());
constexpr TransportHeader HMX_transport_header_init(u16 sequence, u64 time) {
  return {.sequence = sequence, .time = time};
}

struct HMX_report {
  ServiceRecord& from;
  const HMX_report_header& header;
  Bytes payload;
  u32 flags;
};

// Called on the publisher's thread. It can publish reports and register callbacks, but must neither unregister a
// callback nor wait.
using HMX_report_callback = void (*)(void* context, const HMX_report& report);
enum class CallbackKind : u16 { data, state };  // data: samples; state: changes in how a sensor delivers them

// Registering the same callback again has no effect. `owner` identifies the client that the callback belongs to.
IoStatus HMX_service_register_callback(ServiceRecord* service, CallbackKind kind,
                                       HMX_report_callback callback, void* context, Client owner);
// Unregisters a callback. When this function returns, the callback is not running anymore.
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

// Sends the report to all data callbacks.
void HMX_service_publish(ServiceRecord* service, u16 type, u32 flags, u64 time, Bytes payload);
inline void HMX_service_publish_data(ServiceRecord* service, u32 flags, u64 time, Bytes payload) {
  HMX_service_publish(service, kSensorData, flags, time, payload);
}
// Sends the report to callbacks whose owner is accepted by the filter.
using HMX_owner_filter = bool (*)(HMXService& service, Client owner);
void HMX_service_publish_filtered(ServiceRecord* service, u16 type, u32 flags, u64 time, Bytes payload,
                                  HMX_owner_filter filter);

// Used by services that select the receivers of each report themselves. While a ReportDelivery object exists, no
// callback is removed.
class ReportDelivery {
 public:
  ReportDelivery();
  ~ReportDelivery();
  ReportDelivery(const ReportDelivery&) = delete;

  void send_to_all(CallbackKind kind, const HMX_report& report, HMX_owner_filter filter = nullptr) const;
  // Calls the owner's first data callback; returns false if there is none.
  bool send_to_owner(Client owner, const HMX_report& report) const;
};

// Number of calls of a callback and their durations in ticks.
struct CallbackLatency {
  u32 calls, longest;
  u64 total, start, end;
};
// Writes the latencies of the service's callbacks, the oldest first. Returns the number of callbacks.
u32 HMX_service_callback_latencies(const ServiceRecord& service, std::span<CallbackLatency> out);
