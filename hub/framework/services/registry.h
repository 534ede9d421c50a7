// How services are found and asked, and how they are started.
#pragma once
#include "hub/framework/services/service.h"

struct ServiceCallback;

enum ServiceFlag : u32 {
  kFailed = 1 << 0,  // or it lost against a namesake, or the image does not have it
  kNoEndpoint = 1 << 1,
  kStarted = 1 << 2,
  kInternal = 1u << 31,  // not found by what it measures
};

struct ServiceRecord {
  const char* name;
  u32 flags;
  u32 tag;
  u32 id;
  HMXService* const* place;  // null: no file of the image has it
  u32 score = 100;
  ServiceCallback* callbacks = nullptr;
  HMXService* object = nullptr;  // from init on

  HMXService& service() const { return *object; }
};

// Those that are running, from systemReady on; null if there is none.
ServiceRecord* HMX_service_find_by_name(std::string_view name);
ServiceRecord* HMX_service_find_by_id(u32 id);
ServiceRecord* HMX_service_find(u32 usage_page, u32 usage);
ServiceRecord* HMX_service_record_of(const HMXService* service);

// They return when the service has answered, on its own run loop. No service: not found.
IoStatus HMX_service_call(ServiceRecord* service, u32 code, Bytes data, Writer& reply,
                          Client client = nullptr);
IoStatus HMX_service_get_property(ServiceRecord* service, u32 key, Writer& out, Client client);
IoStatus HMX_service_set_property(ServiceRecord* service, u32 key, Bytes data, Client client);
IoStatus HMX_service_write_data(ServiceRecord* service, u32 selector, Bytes data, Client client);
IoStatus HMX_service_write_data_with_reply(ServiceRecord* service, u32 selector, Bytes data, Client client,
                                           const WriteReply& reply);
// For who switches the power of a service's chip. Here nobody does: drivers find out when their chip has lost it.
IoStatus HMX_service_set_suspended(ServiceRecord* service, bool on);

// Does not wait for anybody, except on the caller's own run loop.
void HMX_service_broadcast_notification(const Notification& notification);
void HMX_service_notify(ServiceRecord* service, const Notification& notification);

// Those that are running, the internal ones last; and all that the image could have.
std::span<ServiceRecord* const> HMX_lookup_table();
std::span<ServiceRecord> all_services();

// For images of tests, which play some services: the one to take instead of all that have this name, or null.
HMXService* HMX_played_service(std::string_view name);

// The start-up, step by step; the endpoints come between the last two (endpoints/table.h).
void _hmx_services_init_all();
void _hmx_services_probe_all();
void _hmx_services_select_and_start();
void _hmx_services_system_ready();
void _hmx_services_announce();
