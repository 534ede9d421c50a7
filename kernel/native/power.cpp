// Power functions for unit tests, in which neither the coprocessor nor its host ever sleeps.
#include "kernel/power/power.h"

KSQ_status KSQ_power_register_callback(KSQ_power_callback, void*) { return KSQ_ST_OK; }
KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback, void*) { return KSQ_ST_OK; }
KSQ_status _ksq_power_register_ap_callback(KSQ_power_callback, void*) { return KSQ_ST_OK; }
KSQ_status _ksq_power_register_route_callback(u32, KSQ_power_callback, void*) { return KSQ_ST_OK; }
KSQ_status _ksq_power_unregister_callback(KSQ_power_callback) { return KSQ_ST_OK; }
u32 _ksq_power_local_state() { return KSQ_POWER_ON; }
u32 _ksq_power_state_being_entered() { return KSQ_POWER_ON; }
u32 KSQ_power_remote_state(u32) { return KSQ_POWER_ON; }
u32 _ksq_power_sleep_count() { return 0; }
