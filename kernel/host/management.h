// The management endpoint: handshake with the host, endpoint maps, and the power states of both sides.
#pragma once
#include "kernel/host/endpoint.h"
#include "kernel/protocol/management_word.h"
#include "kernel/threads/workloop.h"

enum ManagementState : u32 {
  kManagementIdle = 1,
  kHelloSent = 2,
  kExchangingMaps = 3,
  kManagementRunning = 4,
  kVersionRefused = 0x1000,
};

// Of the route to the host. Whoever changes the state or `services_ready` wakes the threads that wait on the record.
struct ManagementRecord {
  static constexpr u32 kRoute = 0;
  static constexpr _ksq_endpoint_handle kEndpoint = endpoint_handle(kRoute, KSQ_EP_MANAGEMENT);

  ManagementState state = kManagementIdle;
  u32 version = 0;
  u32 host_options = 0;
  bool services_ready = false;  // the host's power state "on" has been acknowledged
  u32 map_index = 0;            // the next word of the endpoint map to send
  KSQ_event_source source{};    // words that the workloop serves
};

KSQ_status _ksq_mgmt_start(KSQ_workloop* workloop);  // sets up endpoint 0
ManagementRecord* _ksq_mgmt_instance();              // null without a management endpoint
bool _ksq_mgmt_has_words();                          // of the host, which wait for the workloop
void KSQ_mgmt_wait_for_services();
KSQ_status KSQ_platform_ack_local_power_state(u32 state);
KSQ_status KSQ_platform_ack_remote_power_state(u32 state, ManagementRecord* record);
void _ksq_mgmt_get_host_options(u32* options);  // unchanged until the host has answered the greeting

inline u32 _ksq_mgmt_encode_power_state(u32 state) { return wire_from_power_state(state); }
inline u32 _ksq_mgmt_decode_power_state(u32 wire_value) { return power_state_from_wire(wire_value); }

// The words of the host (message_handlers.cpp).
bool _ksq_mgmt_receive(void* record, u64 message);  // interrupt context
u32 _ksq_mgmt_serve(void* record);
KSQ_status _ksq_mgmt_send(const ManagementWord& word, u32 timeout);
