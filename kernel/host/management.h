// The management endpoint: handshake with the host, endpoint maps, and the power states of both sides.
#pragma once
#include "kernel/host/endpoint.h"
#include "kernel/protocol/management_word.h"
#include "kernel/threads/workloop.h"

enum ManagementState : u32 {
  kManagementIdle = 1,
  kHelloSent = 2,
  kExchangingEndpointMaps = 3,
  kManagementRunning = 4,
  kVersionRefused = 0x1000,
};

// State of the route to the host. Changes of `state` and `services_ready` must wake the threads that wait on this
// object.
struct ManagementEndpointState {
  static constexpr u32 kRoute = 0;
  static constexpr _ksq_endpoint_handle kEndpoint = endpoint_handle(kRoute, KSQ_EP_MANAGEMENT);

  ManagementState state = kManagementIdle;
  u32 version = 0;
  u32 host_options = 0;
  bool services_ready = false;  // the host's power state "on" was acknowledged
  u32 map_index = 0;            // next word of the endpoint map to send
  KSQ_event_source source{};    // signalled when the workloop has to handle a message of the host
};

KSQ_status _ksq_mgmt_start(KSQ_workloop* workloop);  // sets up endpoint 0
ManagementEndpointState* _ksq_mgmt_instance();       // null if the image has no management endpoint
bool _ksq_mgmt_has_messages();                       // whether messages of the host wait for the workloop
void KSQ_mgmt_wait_for_services();
KSQ_status KSQ_platform_ack_local_power_state(u32 state);
KSQ_status KSQ_platform_ack_remote_power_state(u32 state, ManagementEndpointState* record);
// Gets the options from the host's answer to the greeting. Leaves `options` unchanged until the answer has arrived.
void _ksq_mgmt_get_host_options(u32* options);

inline u32 _ksq_mgmt_encode_power_state(u32 state) { return power_state_to_wire(state); }
inline u32 _ksq_mgmt_decode_power_state(u32 wire_value) { return power_state_from_wire(wire_value); }

// Handlers for the host's messages (message_handlers.cpp).
bool _ksq_mgmt_receive(void* record, u64 message);  // called in interrupt context
u32 _ksq_mgmt_serve(void* record);
KSQ_status _ksq_mgmt_send(const ManagementWord& word, u32 timeout);
