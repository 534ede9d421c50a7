// The routes by their index.
#pragma once
#include "kernel/host/route.h"

// KSQ_ST_NOT_FOUND: no such index. KSQ_ST_NO_DEVICE: no route there.
KSQ_status _ksq_mbi_find_route(u32 index, Route*& route);
