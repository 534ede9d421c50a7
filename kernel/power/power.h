// The power machine: the coprocessor's own power state and, for each mailbox route, the host's state. The thread
// "power" performs all transitions, and idles the core when no other thread can run.
#pragma once
#include "kernel/protocol/power_state.h"
#include "kernel/status.h"

struct ManagementEndpointState;

// Describes a power change to callbacks. The change back to the higher state has the same flags as the change to the
// lower one: they show what was lost and must be restored.
struct KSQ_power_change {
  u32 from, to;  // KSQ_power_state values
  // A change that was not requested; the host is not notified, and the next interrupt ends it.
  bool is_idle = false;
  bool loses_registers = false;  // registers of the core and of the devices that share its power
  bool resets_session = false;   // setup with the host: buffers, endpoints, settings
  // Whether this change begins or ends a sleep. Callbacks save their data when a sleep begins, and restore them when it
  // ends. A sleep lasts until the state "on" is reached; changes between lower states neither begin nor end it.
  bool begins_sleep = false, ends_sleep = false;
  u32 route = 0;  // for a change of the host's state: the route that reported it

  bool is_power_up() const { return to == KSQ_POWER_ON && from != to; }
  bool is_power_down() const { return from == KSQ_POWER_ON && from != to; }
};
using KSQ_power_callback = void (*)(void* context, const KSQ_power_change& change);

// Registers a callback for the coprocessor's own power state.
KSQ_status KSQ_power_register_callback(KSQ_power_callback function, void* context);
// Registers a callback that is not called for naps in which the core keeps its state. Prefer this function, since each
// callback that is called for naps makes them more expensive.
KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback function, void* context);
// Register callbacks for the host's power state: the first function for route 0, the others for the given route.
KSQ_status _ksq_power_register_ap_callback(KSQ_power_callback function, void* context);
KSQ_status _ksq_power_register_route_callback(u32 route, KSQ_power_callback function, void* context);
KSQ_status _ksq_power_set_primary_callback(u32 route, KSQ_power_callback function, void* context);
KSQ_status _ksq_power_unregister_callback(KSQ_power_callback function);
constexpr u32 kMaxMailboxRoutes = 8;
// Tracks the host's power state on the routes 0 to `count` - 1. Initially, only route 0 is tracked.
KSQ_status _ksq_power_grow_routes(u32 count);

void _ksq_power_request_local_state(u32 state);  // invalid states are ignored
void _ksq_power_hold_update(bool take);          // the image does not idle while there is a hold

// Called when the host has announced a new state. Announcing the same state twice stops the image.
void _ksq_power_host_state_changed(u32 route, u32 state, ManagementEndpointState* record);

// Returns whether the core keeps its registers in this power state, so that callbacks need not save them.
bool _ksq_power_state_check(u32 state);
u32 _ksq_power_local_state();
u32 _ksq_power_state_being_entered();
u32 KSQ_power_remote_state(u32 route = 0);

// Selects how the image idles.
enum KSQ_platform_mode : u32 {
  KSQ_PLATFORM_IDLE = 0,           // idles in state 16 (KSQ_POWER_NAP)
  KSQ_PLATFORM_WAITS = 2,          // like KSQ_PLATFORM_IDLE, but waits in `_ksq_platform_wait_for_interrupt`
  KSQ_PLATFORM_IDLE_AS_SLEEP = 4,  // idles in state 8 (KSQ_POWER_SLEEP)
};
void _ksq_power_set_platform_mode(u32 mode);
u32 _ksq_power_get_platform_mode();
// The image does not idle if a timer call is due within this time.
void _ksq_power_set_idle_timeout(u64 microseconds);
// Selects how the core sleeps in the state KSQ_POWER_SLEEP.
enum KSQ_deep_idle_mode : u32 {
  KSQ_DEEP_IDLE_IS_OFF = 1,  // powered down until the host starts the core; other values than 2 mean the same
  KSQ_DEEP_IDLE_WAITS = 2,   // waits for an interrupt
};
void _ksq_power_set_deep_idle_mode(u32 mode);
inline void _ksq_power_set_mode2() { _ksq_power_set_deep_idle_mode(KSQ_DEEP_IDLE_WAITS); }
u32 _ksq_power_deep_idle_mode();

class PowerHold {
 public:
  PowerHold() { _ksq_power_hold_update(true); }
  ~PowerHold() { _ksq_power_hold_update(false); }
  PowerHold(const PowerHold&) = delete;
};

u32 KSQ_power_get_duty_cycle();  // percentage of time awake
inline u32 _ksq_power_duty_percent() { return KSQ_power_get_duty_cycle(); }
u32 _ksq_power_sleep_count();
u32 _ksq_power_wake_count();
struct KSQ_power_times {
  u64 awake, asleep;  // in ticks, including the current period
};
KSQ_power_times _ksq_power_get_times();
