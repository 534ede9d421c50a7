// Functions to find, call and start services.
#pragma once
#include "hub/framework/services/service.h"

struct ServiceCallback;

enum ServiceFlag : u32 {
  // The service has failed, another service with the same name was chosen, or the image does not contain the service.
  kFailed = 1 << 0,
  kNoEndpoint = 1 << 1,
  kStarted = 1 << 2,
  kInternal = 1u << 31,  // HMX_service_find() ignores the service
};

struct ServiceRecord {
  const char* name;
  u32 flags;
  u32 tag;
  u32 id;
  HMXService* const* place;  // null if the image has no such service
  u32 score = 100;
  ServiceCallback* callbacks = nullptr;
  HMXService* object = nullptr;  // set from init() on

  HMXService& service() const { return *object; }
};

// These functions find only running services, and only from systemReady() on. They return null if there is no such
// service.
ServiceRecord* HMX_service_find_by_name(std::string_view name);
ServiceRecord* HMX_service_find_by_id(u32 id);
ServiceRecord* HMX_service_find(u32 usage_page, u32 usage);
ServiceRecord* HMX_service_record_of(const HMXService* service);

// These functions return when the service has answered on its own run loop. For a null service, they return
// `not_found`.
IoStatus HMX_service_call(ServiceRecord* service, u32 code, Bytes data, Writer& reply,
                          Client client = nullptr);
IoStatus HMX_service_get_property(ServiceRecord* service, u32 key, Writer& out, Client client);
IoStatus HMX_service_set_property(ServiceRecord* service, u32 key, Bytes data, Client client);
IoStatus HMX_service_write_data(ServiceRecord* service, u32 selector, Bytes data, Client client);
IoStatus HMX_service_write_data_with_reply(ServiceRecord* service, u32 selector, Bytes data, Client client,
                                           const WriteReply& reply);
// Notifies a service that the power of its chip was switched. No code in this image calls this function, since drivers
// detect a power loss themselves.
IoStatus HMX_service_set_suspended(ServiceRecord* service, bool on);

// Services on the caller's run loop handle the notification before these functions return, other services later.
void HMX_service_broadcast_notification(const Notification& notification);
void HMX_service_notify(ServiceRecord* service, const Notification& notification);

// HMX_lookup_table() returns the running services, internal ones last; all_services() returns all services that the
// image could have.
std::span<ServiceRecord* const> HMX_lookup_table();
std::span<ServiceRecord> all_services();

// Defined by test images that replace services: returns the replacement for all services of this name, or null.
HMXService* HMX_replacement_service(std::string_view name);

// Steps of the start-up. The endpoints are opened between the last two steps (endpoints/table.h).
void _hmx_services_init_all();
void _hmx_services_probe_all();
void _hmx_services_select_and_start();
void _hmx_services_system_ready();
void _hmx_services_announce();
