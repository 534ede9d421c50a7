// The management endpoint: handshake with the host, endpoint maps, and the power states of both sides.
#pragma once
#include "kernel/host/endpoint.h"
#include "kernel/protocol/power_state.h"
#include "kernel/threads/workloop.h"

enum ManagementState : u32 {
  kManagementIdle = 1,
  kHelloSent = 2,
  kExchangingMaps = 3,
  kManagementRunning = 4,
  kVersionRefused = 0x1000,
};

// One per route whose endpoint table lists endpoint 0. Only route 0's is served by the workloop.
struct ManagementRecord {
  u32 state = kManagementIdle;
  u32 route = 0;
  _ksq_endpoint_handle endpoint = 0;
  u16 version = 0;
  u32 host_options = 0;
  u32 power_state = KSQ_POWER_OFF;  // as seen by the power callback
  KSQ_event_source source{};
  u8 services_ready = 0;
  u32 map_index = 0;
  ManagementRecord* next = nullptr;
};

KSQ_status _ksq_mgmt_start(u32 route, KSQ_workloop* workloop);  // sets up endpoint 0 of a route
ManagementRecord* _ksq_mgmt_instance();                         // route 0's, or null
void KSQ_mgmt_wait_for_services();
KSQ_status KSQ_platform_ack_local_power_state(u32 state);
KSQ_status KSQ_platform_ack_remote_power_state(u32 state, ManagementRecord* record);
void _ksq_mgmt_get_host_options(u32* options);
u32 _ksq_mgmt_encode_power_state(u32 state);
u32 _ksq_mgmt_decode_power_state(u32 wire_value);
