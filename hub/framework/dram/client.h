// Clients that regularly need the system's DRAM. All of them are called together, so that the DRAM is powered as seldom
// as possible.
//
//   HMX_dram_client statistics_;
//   HMX_dram_client_init(&statistics_, [](void* self) -> u32 { ...; return 0; }, this);
//   HMX_dram_client_run(&statistics_);
#pragma once
#include "common/io_status.h"
#include "common/types.h"

struct HMX_dram_client {
  // Returns 0 normally. After another value, the client has to release the DRAM itself, and is not called again before
  // it is stopped and run again.
  using Callback = u32 (*)(void* context);

  Callback callback = nullptr;
  void* context = nullptr;
  bool is_active = false, is_armed = false;
  bool is_periodic = true;
  u32 period = 1'000'000;  // in microseconds, a multiple of half a second
  u32 countdown = 0;
  HMX_dram_client* next = nullptr;
};

// These functions can be called from any thread, but not from a callback. A client is registered once and stays
// registered.
IoStatus HMX_dram_client_init(HMX_dram_client* client, HMX_dram_client::Callback callback, void* context);
IoStatus HMX_dram_client_run(HMX_dram_client* client);  // the first callback follows after half a second
IoStatus HMX_dram_client_stop(HMX_dram_client* client);
bool _hmx_dram_client_is_registered(const HMX_dram_client* client);

void HMX_dram_client_platform_init();  // called during the start of the image
