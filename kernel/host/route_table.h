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
