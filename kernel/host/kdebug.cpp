#include "kernel/host/kdebug.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/device.h"
#include "kernel/devices/method_run.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/kdebug_recorder.h"
#include "kernel/host/route_table.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/page.h"
#include "kernel/power/power.h"

KdebugSettings KSQ_kdebug_settings;

namespace {
constexpr u32 kNotificationThreshold = 400;  // the host is notified when fewer slots are free
constexpr u32 kNotifyHostSelector = 12;      // selector of the control operation that notifies the host
constexpr u32 kHostMemoryFlags = KSQ_MC_CACHED | KSQ_MC_TRANSIENT;

struct KdebugDevice : KSQ_dev_handle, KdebugRecorder {
  using KSQ_dev_handle::KSQ_dev_handle;
  KSQ_status control(u32 selector, u64 argument, void* result);

  u64 ring_size() const { return round_up(ring.capacity * sizeof(KdebugEvent), kPageSize); }
  KSQ_status start();
  KSQ_status make_local_ring();
  KSQ_status request_host_notification();
  void suspend();
  void resume();
  void repeat_unanswered_notification();
  bool serve_next_request();
  void handle_request(KdebugWord request);
  void notify_host();
  void answer_query();
  void use_host_ring(u64 address);
  void use_host_filter(u64 address);
  void consume(u64 index);
  void reset_notifications();
  KSQ_status send(u32 type, u64 value) const;

  u32 time_type = 0, sent_time_type = 0;
  _ksq_endpoint_handle endpoint = 0;
  KSQ_workloop* workloop = nullptr;
  KSQ_event_source source{};
  bool is_notification_requested = false, notification_in_flight = false, suspended = false;
  KSQ_mc_cookie ring_mapping = nullptr, filter_mapping = nullptr;
};

KSQ_METHODS kKdebugMethods[] = {method<&KdebugDevice::control>, _ksq_dev_bad_method, _ksq_dev_bad_method};
constinit KdebugDevice device{RegisterWindow{}, kKdebugMethods};

KSQ_status KdebugDevice::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET: return KSQ_ST_OK;
    case KSQ_DEV_IDLE: suspend(); return KSQ_ST_OK;
    case KSQ_DEV_WAKE: resume(); return KSQ_ST_OK;
    case kNotifyHostSelector: return request_host_notification();
    default: return _ksq_dev_common_control(kKdebugMethods, selector, argument, result);
  }
}

KSQ_status KdebugDevice::make_local_ring() {
  const KdebugSettings& settings = KSQ_kdebug_settings;
  if (settings.local_only) return KSQ_ST_BAD_STATE;
  const u64 size = ring_size();
  void* memory = settings.preset_ring;
  if (!memory) {
    memory = std::aligned_alloc(_ksq_mc_remote_alignment(), size);
    if (!memory) return KSQ_ST_NO_MEMORY;
  } else if (reinterpret_cast<u64>(memory) % kPageSize) {
    return KSQ_ST_MISALIGNED;
  } else if (settings.preset_ring_size < size) {
    return KSQ_ST_TOO_SMALL;
  }
  auto* const passes_all =
      static_cast<u8*>(std::aligned_alloc(_ksq_mc_remote_alignment(), kKdebugFilterSize));
  if (!passes_all) return KSQ_ST_NO_MEMORY;
  std::memset(passes_all, 0xFF, kKdebugFilterSize);
  KSQ_status status = KSQ_mc_register_local(memory, size, &ring_mapping, KSQ_MC_CACHED);
  if (status == KSQ_ST_OK)
    status = KSQ_mc_register_local(passes_all, kKdebugFilterSize, &filter_mapping, KSQ_MC_CACHED);
  if (status != KSQ_ST_OK) return status;
  ring.events = static_cast<KdebugEvent*>(memory);
  ring.clear();
  filter = passes_all;
  _ksq_kdebug_is_recording = true;
  return KSQ_ST_OK;
}

KSQ_status KdebugDevice::start() {
  const KdebugSettings& settings = KSQ_kdebug_settings;
  ring.capacity = settings.capacity;
  endpoint = endpoint_handle(0, settings.endpoint);
  workloop = settings.workloop ? settings.workloop : &ksq_ep_work;
  KSQ_status status = settings.own_ring ? make_local_ring() : KSQ_ST_OK;
  if (status != KSQ_ST_OK) return status;
  _ksq_event_source_init<&KdebugDevice::serve_next_request>(&source, this);
  status = _ksq_workloop_add_event_source(workloop, &source);
  if (status != KSQ_ST_OK) return status;
  const auto wake_server = [](void* context, u64) {
    ignore(_ksq_event_source_signal(&static_cast<KdebugDevice*>(context)->source));
    return false;
  };
  status = KSQ_mbi_endpoint_attach(endpoint, wake_server, this);
  if (status != KSQ_ST_OK) return status;
  // When the host stops the endpoint, it may discard a notification that it has not answered. A sleep of the coprocessor
  // also stops the endpoint.
  const auto on_change = [](void* context, bool started) {
    if (started) static_cast<KdebugDevice*>(context)->repeat_unanswered_notification();
  };
  status = _ksq_mbi_endpoint_watch(endpoint, on_change, this);
  if (status == KSQ_ST_OK) ignore(_ksq_event_source_signal(&source));
  return status;
}

// Makes the workloop notify the host. Refuses while a thread has masked interrupts, since signalling the workloop may
// switch threads.
KSQ_status KdebugDevice::request_host_notification() {
  const bool may_switch = !KSQ_arch_in_thread_context() || KSQ_are_interrupts_enabled();
  constexpr KSQ_status kRefused{2};
  if (is_notification_requested || !may_switch || !_ksq_mbi_endpoint_is_started(endpoint)) return kRefused;
  is_notification_requested = true;
  return _ksq_event_source_signal(&source);
}

KSQ_status KdebugDevice::send(u32 type, u64 value) const {
  KdebugWord word;
  word.type = type;
  word.value = value;
  return _ksq_mbi_endpoint_answer(endpoint, word.word);
}

void KdebugDevice::notify_host() {
  if (time_type != sent_time_type) ignore(send(kKdebugTimeTypeChanged, time_type));
  sent_time_type = time_type;
  if (ring_mapping) ignore(KSQ_mc_release(ring_mapping, true));
  notification_in_flight = true;  // set first, since a sleep may begin before this thread continues
  if (send(kKdebugReady, ring.write) != KSQ_ST_OK) reset_notifications();
}

// Notifies the host of new events if necessary, then handles one of its requests. Returns false if there was no
// request. While the host has stopped the endpoint, notifications are dropped; the next event requests a new one.
bool KdebugDevice::serve_next_request() {
  if (!_ksq_mbi_endpoint_is_started(endpoint)) is_notification_requested = false;
  if (is_notification_requested && ring.events && !suspended && !notification_in_flight) notify_host();
  KdebugWord request;
  if (KSQ_mbi_endpoint_receive_msg(endpoint, &request.word, 0) != KSQ_ST_OK) return false;
  handle_request(request);
  return true;
}

void KdebugDevice::handle_request(KdebugWord request) {
  switch (request.type) {
    case kKdebugSetRing: return use_host_ring(request.value);
    case kKdebugSetFilter: return use_host_filter(request.value);
    case kKdebugConsumed: return consume(request.value);
    case kKdebugReset: discard_events(); return reset_notifications();
    case kKdebugDisable: enabled = false; return;
    case kKdebugEnable: enabled = true; return;
    case kKdebugRequestNotification: is_notification_requested = true; return;
    case kKdebugQuery: return answer_query();
    case kKdebugFilterChanged:
      if (filter_mapping) ignore(KSQ_mc_assume(filter_mapping));
      return;
    default: return;
  }
}

struct HostMemory {
  explicit HostMemory(u64 physical, u64 size) {
    const KSQ_status status =
        KSQ_mc_register_remote(physical, round_up(size, kPageSize), &address, &mapping, kHostMemoryFlags);
    if (status != KSQ_ST_OK) KSQ_abort("!kb reg:%x", status);
  }
  // Replaces an earlier mapping, which is no longer in use.
  void replace(KSQ_mc_cookie& old) const {
    if (old) ignore(KSQ_mc_destroy(old));
    old = mapping;
  }

  void* address;
  KSQ_mc_cookie mapping;
};

void KdebugDevice::use_host_ring(u64 address) {
  const HostMemory memory(address, ring_size());
  {
    const InterruptGuard whole;
    ring.events = static_cast<KdebugEvent*>(memory.address);
    ring.read = ring.write = 0;
    _ksq_kdebug_is_recording = true;
  }
  memory.replace(ring_mapping);
  reset_notifications();
}

void KdebugDevice::use_host_filter(u64 address) {
  const HostMemory memory(address, kKdebugFilterSize);
  filter = static_cast<u8*>(memory.address);
  memory.replace(filter_mapping);
}

// Called when the host has read all events before `index`. Ignores indices outside the ring.
void KdebugDevice::consume(u64 index) {
  if (ring.consume(index)) reset_notifications();
}

void KdebugDevice::reset_notifications() { notification_in_flight = is_notification_requested = false; }

void KdebugDevice::answer_query() {
  if (!KSQ_kdebug_settings.own_ring) return ignore(send(kKdebugRequiredCapacity, ring.capacity));
  KdebugWord geometry;
  geometry.capacity = ring.capacity;
  geometry.ring_page = _ksq_mc_get_remote_address(ring_mapping) >> 12;
  ignore(send(kKdebugRingAddress, geometry.value));
  ignore(send(kKdebugFilterAddress, _ksq_mc_get_remote_address(filter_mapping)));
}

// The host's memory is accessed uncached while the host sleeps, so the ring must not remain in the cache.
void KdebugDevice::suspend() {
  const GateGuard gate(*workloop);
  suspended = true;
  if (ring_mapping) ignore(KSQ_mc_release(ring_mapping, true));
}

// After its sleep, the host will not answer earlier notifications.
void KdebugDevice::resume() {
  const GateGuard gate(*workloop);
  suspended = false;
  repeat_unanswered_notification();
}

void KdebugDevice::repeat_unanswered_notification() {
  is_notification_requested |= std::exchange(notification_in_flight, false);
  ignore(_ksq_event_source_signal(&source));
}

void on_host_power_changed(void*, const KSQ_power_change& change) {
  if (change.begins_sleep) device.suspend();
  if (change.ends_sleep) device.resume();
}
}  // namespace

KSQ_dev_handle& KSQ_dev_kdebug_mbi = device;

void KSQ_kdebug_init() {
  const KSQ_status status = _ksq_power_register_ap_callback(on_host_power_changed, nullptr);
  KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
  ignore(device.start());
}

void KSQ_kdebug_set_time_type() { device.time_type = 1; }
void _ksq_kdebug_set_default_filter() { device.lost_events_id = kKdebugLostEventsId; }

void _ksq_kdebug_alloc_local_ring() {
  device.local_capacity = KSQ_kdebug_settings.local_capacity;
  device.local_ring = static_cast<KdebugEvent*>(std::calloc(device.local_capacity, sizeof(KdebugEvent)));
  _ksq_kdebug_is_recording = true;
}

const KdebugEvent* _ksq_kdebug_record(u32 debug_id, u32 count, u64 first, u64 second, u64 third, u64 fourth,
                                      u64) {
  if (!_ksq_kdebug_is_recording) return nullptr;  // the usual case: events are not recorded
  const u64 given[] = {first, second, third, fourth};
  KdebugEvent event{.id = debug_id,
                    .thread = static_cast<u32>(reinterpret_cast<u64>(_ksq_current_threads[0]))};
  for (u32 i = 0; i < count && i < std::size(given); ++i) event.arguments[i] = static_cast<u32>(given[i]);
  bool must_notify = false;
  const auto record = [&]() -> const KdebugEvent* {
    const UnmeasuredInterruptGuard whole;
    if (!device.passes_filter({debug_id})) return nullptr;
    const KdebugEvent* const slot = device.record(event);
    if (slot && device.suspended) KSQ_cache_clean_invalidate(slot, sizeof *slot);
    must_notify = device.ring.events && device.enabled && device.ring.free() < kNotificationThreshold;
    return slot;
  };
  const KdebugEvent* const recorded = record();
  if (must_notify) ignore(device.request_host_notification());
  return recorded;
}
