// The power machine: the coprocessor's own state and, per mailbox route, the host's. All transitions run on the
// thread "power", which is also what idles the core when no other thread can run.
#pragma once
#include "kernel/protocol/power_state.h"
#include "kernel/status.h"

struct ManagementRecord;

// What a change of a power state means to everybody who is told of it. The way back loses nothing more, but says again
// what was lost on the way there.
struct KSQ_power_change {
  u32 from, to;                   // KSQ_power_state
  bool is_idle = false;           // nobody asked for it, the host is not told, and the next interrupt ends it
  bool loses_registers = false;   // of the core and of the devices that share its power
  bool loses_agreements = false;  // with the host: buffers, endpoints, settings
  // A sleep lasts until "on" is reached, whichever states lie between. Who saves and restores something does it here.
  bool begins_sleep = false, ends_sleep = false;
  u32 route = 0;  // of a host's change: the one that knows the host

  bool reaches_on() const { return to == KSQ_POWER_ON && from != to; }
  bool leaves_on() const { return from == KSQ_POWER_ON && from != to; }
};
using KSQ_power_callback = void (*)(void* context, const KSQ_power_change& change);

// Who is told of changes of the coprocessor's own state; of the host's, as route 0 knows it; as any route knows it.
KSQ_status KSQ_power_register_callback(KSQ_power_callback function, void* context);
// The same except for naps in which the core keeps its state. The fewer want to know of those, the less they cost.
KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback function, void* context);
KSQ_status _ksq_power_register_ap_callback(KSQ_power_callback function, void* context);
KSQ_status _ksq_power_register_route_callback(u32 route, KSQ_power_callback function, void* context);
KSQ_status _ksq_power_set_primary_callback(u32 route, KSQ_power_callback function, void* context);
KSQ_status _ksq_power_unregister_callback(KSQ_power_callback function);
constexpr u32 kMailboxRoutes = 8;
KSQ_status _ksq_power_grow_routes(u32 count);  // route 0 always has its record

void _ksq_power_request_local_state(u32 state);  // what is no state to be in is ignored
void _ksq_power_hold_update(bool take);          // while a hold is taken, the image does not idle

// The host announced its new state. Announcing the same one twice stops the image.
void _ksq_power_host_state_changed(u32 route, u32 state, ManagementRecord* record);

// Whether a callback may skip its work: the core or its power domain keeps its state in this one.
bool _ksq_power_state_check(u32 state);
u32 _ksq_power_local_state();
u32 _ksq_power_state_being_entered();
u32 KSQ_power_remote_state(u32 route = 0);

// How the image idles.
enum KSQ_platform_mode : u32 {
  KSQ_PLATFORM_IDLE = 0,           // in state 16
  KSQ_PLATFORM_WAITS = 2,          // the same, but the platform's hook waits
  KSQ_PLATFORM_IDLE_AS_SLEEP = 4,  // in state 8
};
void _ksq_power_set_platform_mode(u32 mode);
u32 _ksq_power_get_platform_mode();
void _ksq_power_set_idle_timeout(u64 microseconds);  // no idling when a timer call is due sooner
// In state 8: 2 waits for an interrupt, anything else powers the core down until the host starts it.
void _ksq_power_set_deep_idle_mode(u32 mode);
inline void _ksq_power_set_mode2() { _ksq_power_set_deep_idle_mode(2); }
u32 _ksq_power_deep_idle_mode();

class PowerHold {
 public:
  PowerHold() { _ksq_power_hold_update(true); }
  ~PowerHold() { _ksq_power_hold_update(false); }
  PowerHold(const PowerHold&) = delete;
};

u32 KSQ_power_get_duty_cycle();  // percent awake
inline u32 _ksq_power_duty_percent() { return KSQ_power_get_duty_cycle(); }
u32 _ksq_power_sleep_count();
u32 _ksq_power_wake_count();
struct KSQ_power_times {
  u64 awake, asleep;  // ticks, brought up to now
};
KSQ_power_times _ksq_power_get_times();
