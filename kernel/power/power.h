// The power machine: the coprocessor's own state and, per mailbox route, the host's. All transitions run on the
// thread "power".
#pragma once
#include "kernel/protocol/power_state.h"
#include "kernel/status.h"

struct ManagementRecord;

using KSQ_power_callback = void (*)(void* context, u32 from, u32 to, u32 route);

KSQ_status KSQ_power_enable();
KSQ_status KSQ_power_register_callback(KSQ_power_callback function,
                                       void* context);  // the coprocessor's state
KSQ_status _ksq_power_register_ap_callback(KSQ_power_callback function,
                                           void* context);  // the host's, route 0
KSQ_status _ksq_power_register_route_callback(u32 route, KSQ_power_callback function, void* context);
KSQ_status _ksq_power_set_primary_callback(u32 route, KSQ_power_callback function, void* context);
KSQ_status _ksq_power_unregister_callback(KSQ_power_callback function);
KSQ_status _ksq_power_grow_routes(u32 count);

void _ksq_power_request_local_state(u32 state);
void _ksq_power_hold_update(bool take);  // while a hold is taken, the image does not idle
// The host announced its new state. False: this route has no power record. Stops the image on a repetition.
bool _ksq_power_host_state_changed(u32 route, u32 state, ManagementRecord* record);

// Whether a callback may skip its work: the core or its power domain keeps its state in this one.
bool _ksq_power_state_check(u32 state);
u32 _ksq_power_local_state();
u32 _ksq_power_state_being_entered();
u32 KSQ_power_remote_state(u32 route = 0);

void _ksq_power_set_idle_timeout(u64 microseconds);
void _ksq_power_set_platform_mode(u32 mode);  // 4: idle is entered as state 8
u32 _ksq_power_get_platform_mode();
void _ksq_power_set_mode2();  // state 8 powers the core down
u32 _ksq_power_deep_idle_mode();

u32 KSQ_power_get_duty_cycle();  // percent awake
u32 _ksq_power_sleep_count();
u32 _ksq_power_wake_count();
struct KSQ_power_times {
  u64 awake, asleep;  // ticks, brought up to now
};
KSQ_power_times _ksq_power_get_times();

class PowerHold {
 public:
  PowerHold() { _ksq_power_hold_update(true); }
  ~PowerHold() { _ksq_power_hold_update(false); }
  PowerHold(const PowerHold&) = delete;
};
