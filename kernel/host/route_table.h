// The table of all routes.
#pragma once
#include "kernel/host/route.h"

extern EndpointRoute* _ksq_mbi_routes[kMaxMailboxRoutes];

// Returns KSQ_ST_NOT_FOUND for an invalid index, and KSQ_ST_NO_DEVICE if there is no route with this index.
inline KSQ_status _ksq_mbi_find_route(u32 index, EndpointRoute*& route) {
  if (index >= kMaxMailboxRoutes) return KSQ_ST_NOT_FOUND;
  route = _ksq_mbi_routes[index];
  return route ? KSQ_ST_OK : KSQ_ST_NO_DEVICE;
}

// Endpoint maps of the management protocol: bit b of map word i is endpoint 32 * i + b.
u32 _ksq_mbi_route_map_words(u32 route);  // 0: the route does not exist
u32 _ksq_mbi_route_map_word(u32 route, u32 index);
void _ksq_mbi_route_start_mapped(u32 route, u32 index, u32 map);  // does not wake waiting senders
void _ksq_mbi_route_wake_senders(u32 route);
KSQ_dev_handle* _ksq_mbi_route_inbox(u32 route);

// Sends an answer of a kernel service if the host has started the endpoint. Never waits for the start, since this would
// block the workloop that handles it.
KSQ_status _ksq_mbi_endpoint_answer(_ksq_endpoint_handle handle, u64 message);
