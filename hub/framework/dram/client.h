// Who wants to do something regularly that needs the system's DRAM: all of them are served together, so that it is powered
// as seldom as possible.
//
//   HMX_dram_client statistics_;
//   HMX_dram_client_init(&statistics_, [](void* self) -> u32 { ...; return 0; }, this);
//   HMX_dram_client_run(&statistics_);
#pragma once
#include "common/io_status.h"
#include "common/types.h"

struct HMX_dram_client {
  // Not 0: it gives the DRAM up itself, and is not called again until it runs anew.
  using Callback = u32 (*)(void* context);

  Callback callback = nullptr;
  void* context = nullptr;
  bool is_active = false, is_armed = false;
  bool is_periodic = true;
  u32 period = 1'000'000;  // microseconds, a multiple of half a second
  u32 countdown = 0;
  HMX_dram_client* next = nullptr;
};

// From any thread, but not from a callback. A client is registered once and for all.
IoStatus HMX_dram_client_init(HMX_dram_client* client, HMX_dram_client::Callback callback, void* context);
IoStatus HMX_dram_client_run(HMX_dram_client* client);  // the first time after half a second
IoStatus HMX_dram_client_stop(HMX_dram_client* client);
bool _hmx_dram_client_is_registered(const HMX_dram_client* client);

void HMX_dram_client_platform_init();  // while the image starts
