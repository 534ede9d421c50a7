// Counters that the host can read. They are organised in channels, in a buffer that the host provides.
#pragma once
#include "kernel/power/power.h"
#include "kernel/protocol/ioreport_format.h"
#include "kernel/threads/workloop.h"

using KSQ_ioreport_value = u64 (*)(void* context);
using KSQ_ioreport_state_value = u64 (*)(void* context, u32 index, u64* second);
using KSQ_ioreport_array_value = u64 (*)(void* context, u32 index);

struct KSQ_ioreport_channel {
  u64 id;            // identifies the channel, for example pack_name("KQNumCPU")
  const char* name;  // the host gets only the first 16 characters of `name` and `group`
  const char* group;
  u32 category;
  u64 unit;
  u32 count;
  IoReportKind kind;
  union Provider {
    KSQ_ioreport_value simple;
    KSQ_ioreport_state_value state;
    KSQ_ioreport_array_value array;
  } provider;
  void* context;
  const char* const* element_names = nullptr;
  u32 element_name_count = 0;
};

// Sets up endpoint 4 of a mailbox route for reports to the host. The functions below enter the gate of `workloop`
// before they add or refresh channels.
KSQ_status _ksq_ioreport_start(u32 route, KSQ_workloop* workloop);

// Until the host has provided its first buffer, these functions only return KSQ_ST_NOT_READY, and must be called again
// later. Usually, there is a buffer when KSQ_mgmt_wait_for_services() returns. A function that adds a channel then waits
// for the host's acknowledgement.
// Registered channels are also added to later buffers, even those that do not fit into the current one
// (KSQ_ST_NO_MEMORY), and those that are registered while the image is asleep or quiesced and has no buffer.
KSQ_status _ksq_ioreport_register_channel(const KSQ_ioreport_channel* channel);
KSQ_status _ksq_ioreport_add_simple(const KSQ_ioreport_channel* channel, KSQ_ioreport_value read,
                                    void* context);
KSQ_status _ksq_ioreport_add_state(const KSQ_ioreport_channel* channel, KSQ_ioreport_state_value read,
                                   void* context);
KSQ_status _ksq_ioreport_add_array(const KSQ_ioreport_channel* channel, KSQ_ioreport_array_value read,
                                   void* context);
KSQ_status _ksq_ioreport_set_element_name(u64 id, u32 index, const char* text);
KSQ_status _ksq_ioreport_set_element_names(u64 id, u32 first, u32 count, const char* const* texts);

// A single value that describes the application's state.
struct KSQ_state_report {
  u64 id;
  const char* name;
  const char* group;
  u32 kind;  // always kIoReportSimple
};
KSQ_status _ksq_state_report_register(const KSQ_state_report* report, KSQ_ioreport_value read, void* value);

// Power callback of the platform. Registers the channels of every image: power, heap, stacks, and the time of each
// thread.
void _ksq_ioreport_platform_power_changed(void* context, const KSQ_power_change& change);
