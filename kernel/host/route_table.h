// The routes by their index.
#pragma once
#include "kernel/host/route.h"

extern Route* _ksq_mbi_routes[kMailboxRoutes];

// KSQ_ST_NOT_FOUND: no such index. KSQ_ST_NO_DEVICE: no route there.
inline KSQ_status _ksq_mbi_find_route(u32 index, Route*& route) {
  if (index >= kMailboxRoutes) return KSQ_ST_NOT_FOUND;
  route = _ksq_mbi_routes[index];
  return route ? KSQ_ST_OK : KSQ_ST_NO_DEVICE;
}

// Endpoints as the management protocol names them: bit b of map word i is endpoint 32 * i + b.
u32 _ksq_mbi_route_map_words(u32 route);  // 0: no such route
u32 _ksq_mbi_route_map_word(u32 route, u32 index);
void _ksq_mbi_route_start_mapped(u32 route, u32 index, u32 map);  // without waking the senders
void _ksq_mbi_route_wake_senders(u32 route);
KSQ_dev_handle* _ksq_mbi_route_inbox(u32 route);

// Sends what a service of the kernel answers, if the host has the endpoint started. To wait until it is started would
// keep the workloop from serving the very words that start it.
KSQ_status _ksq_mbi_endpoint_answer(_ksq_endpoint_handle handle, u64 message);
