#include "kernel/host/dev_syslog_mbi.h"

#include <cstdlib>
#include <cstring>

#include "kernel/core/interrupts.h"
#include "kernel/devices/method_run.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/route_table.h"
#include "kernel/host/syslog.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/page.h"
#include "kernel/power/power.h"
#include "kernel/protocol/buffer_word.h"
#include "kernel/threads/wait.h"
#include "kernel/threads/workloop.h"

SyslogSettings KSQ_syslog_settings;

namespace {
struct SyslogDevice : KSQ_dev_handle {
  using KSQ_dev_handle::KSQ_dev_handle;
  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status write(const SyslogLine* line);

  KSQ_status start(u32 route, KSQ_workloop* workloop);
  KSQ_status make_local_ring();
  KSQ_status drain();
  void wait_for_reader(u32 written);
  bool may_wait() const;
  KSQ_status write_entry(const SyslogLine& line);
  void free_slot(SyslogRing& ring, u32 slot);
  void receive(SyslogRequest request);
  void use_host_buffer(u64 address);
  void on_power_changed(const KSQ_power_change& change, bool other_side_is_on);
  void on_host_wakeup();
  void send(u64 message) const;
  void announce() const;
  void send_unanswered_messages();
  void copy_early_entries();
  void on_host_sleep();
  void disconnect_host();

  SyslogRing& active() { return KSQ_syslog_settings.shared_mode ? local : host; }
  u64 host_buffer_size() const {
    return syslog_entry_size(KSQ_syslog_settings.text_size) * KSQ_syslog_settings.host_entries;
  }

  _ksq_lock lock;  // taken by writers; the receive handler and interrupt handlers do not use it
  SyslogRing local, host;
  void* local_buffer = nullptr;
  u64 local_size = 0;
  KSQ_mc_cookie local_mapping = nullptr, host_mapping = nullptr;
  void* host_buffer = nullptr;
  _ksq_endpoint_handle endpoint = 0;
  KSQ_event_source source{};
  bool is_connected = false;     // the host has to answer messages
  bool is_remote_awake = false;  // new entries are written to the host's ring
  bool announced = false;        // the host has the ring's layout and memory
  // The host has stopped the endpoint, and may have discarded messages that it had not handled yet.
  bool may_have_lost_messages = false;
  u32 parameters[2]{};  // sent by the host, but not used
};

KSQ_METHODS kSyslogMethods[] = {method<&SyslogDevice::control>, _ksq_dev_bad_method, _ksq_dev_bad_method,
                                method<&SyslogDevice::write>};
constinit SyslogDevice device{RegisterWindow{}, kSyslogMethods};

void check(KSQ_status status) { KSQ_CHECK(!KSQ_ST_IS_ERROR(status), "KSQ_ST_IS_ERROR(status) == false"); }

u64 entry_ready_message(u32 slot) {
  SyslogNotification notice;
  notice.type = kSyslogEntryReady;
  notice.index = slot;
  return notice.word;
}

u32 serve_endpoint(void* context) {
  auto* self = static_cast<SyslogDevice*>(context);
  for (SyslogRequest request; KSQ_mbi_endpoint_receive_msg(self->endpoint, &request.word, 0) == KSQ_ST_OK;)
    self->receive(request);
  if (self->may_have_lost_messages && self->is_connected) self->send_unanswered_messages();
  return 0;
}

KSQ_status SyslogDevice::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start(argument, static_cast<KSQ_workloop*>(result));
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: return KSQ_ST_OK;
    case KSQ_SYSLOG_DRAIN: return drain();
    default: return _ksq_dev_common_control(kSyslogMethods, selector, argument, result);
  }
}

KSQ_status SyslogDevice::make_local_ring() {
  const SyslogSettings& settings = KSQ_syslog_settings;
  local_size = syslog_entry_size(settings.text_size) * settings.local_entries;
  if (!settings.shared_mode) {
    local_buffer = std::malloc(local_size);
  } else {
    local_size = round_up(local_size, kPageSize);
    if (settings.preset_buffer && settings.preset_size < local_size) return KSQ_ST_TOO_SMALL;
    local_buffer = settings.preset_buffer ? settings.preset_buffer
                                          : std::aligned_alloc(_ksq_mc_remote_alignment(), local_size);
  }
  if (!local_buffer) return KSQ_ST_NO_MEMORY;
  const KSQ_status status = KSQ_mc_register_local(local_buffer, local_size, &local_mapping, KSQ_MC_CACHED);
  if (status != KSQ_ST_OK) return status;
  if (!local.format(local_buffer, settings.local_entries, settings.text_size)) return KSQ_ST_NO_MEMORY;
  KSQ_cache_clean(local_buffer, local_size);
  return KSQ_ST_OK;
}

KSQ_status SyslogDevice::start(u32 route, KSQ_workloop* workloop) {
  if (KSQ_syslog_settings.text_size % 4) return KSQ_ST_INVALID;
  KSQ_status status = make_local_ring();
  if (status != KSQ_ST_OK) return status;

  endpoint = endpoint_handle(route, KSQ_EP_SYSLOG);
  _ksq_event_source_init(&source, serve_endpoint, this);
  status = _ksq_workloop_add_event_source(workloop ? workloop : &ksq_ep_work, &source);
  if (status != KSQ_ST_OK) return status;
  const auto wake_server = [](void* context, u64) {
    ignore(_ksq_event_source_signal(&static_cast<SyslogDevice*>(context)->source));
    return false;
  };
  status = KSQ_mbi_endpoint_attach(endpoint, wake_server, this);
  if (status != KSQ_ST_OK) return status;
  const auto on_change = [](void* context, bool started) {
    auto* const self = static_cast<SyslogDevice*>(context);
    if (started)
      ignore(_ksq_event_source_signal(&self->source));
    else
      self->may_have_lost_messages = true;
    ignore(_ksq_thread_wakeup_all(self));
  };
  status = _ksq_mbi_endpoint_watch(endpoint, on_change, this);
  if (status != KSQ_ST_OK) return status;
  const auto own_change = [](void* context, const KSQ_power_change& change) {
    static_cast<SyslogDevice*>(context)->on_power_changed(change, KSQ_power_remote_state() == KSQ_POWER_ON);
  };
  const auto change_of_host = [](void* context, const KSQ_power_change& change) {
    static_cast<SyslogDevice*>(context)->on_power_changed(change, _ksq_power_local_state() == KSQ_POWER_ON);
  };
  status = _ksq_power_register_sleep_callback(own_change, this);
  return status != KSQ_ST_OK ? status : _ksq_power_register_ap_callback(change_of_host, this);
}

// Waits until the host has read everything written so far.
KSQ_status SyslogDevice::drain() {
  if (!_ksq_mbi_endpoint_is_started(endpoint)) return KSQ_ST_NOT_READY;
  wait_for_reader(active().written());
  return KSQ_ST_OK;
}

// Waits until the host has read the first `written` entries. If it stops the endpoint, it may never read them.
void SyslogDevice::wait_for_reader(u32 written) {
  wait_until(this, [&] { return active().has_consumed(written) || !_ksq_mbi_endpoint_is_started(endpoint); });
}

// Returns whether the calling thread may wait for the host. It must be able to switch threads, and must not block the
// workloop that receives the host's answers.
bool SyslogDevice::may_wait() const {
  return KSQ_arch_in_thread_context() && KSQ_are_interrupts_enabled() &&
         _ksq_scheduler_preemption_enabled() && !KSQ_workloop_in_gate(source.owner);
}

KSQ_status SyslogDevice::write(const SyslogLine* line) {
  if (!_ksq_mbi_endpoint_is_started(endpoint)) return KSQ_ST_NOT_READY;
  if (!KSQ_arch_in_thread_context()) return KSQ_lock_owner(&lock) ? KSQ_ST_BUSY : write_entry(*line);
  KSQ_status token = KSQ_lock_try(&lock);
  if (token == KSQ_ST_BUSY && may_wait()) token = KSQ_lock_lock(&lock);
  if (KSQ_ST_IS_ERROR(token)) return token;
  const KSQ_status status = write_entry(*line);
  _ksq_lock_unlock_token(&lock, token);
  return status;
}

KSQ_status SyslogDevice::write_entry(const SyslogLine& line) {
  SyslogRing& ring = is_remote_awake ? active() : local;
  const auto waits = [&] { return is_remote_awake && !SyslogLevel{line.level}.do_not_wait && may_wait(); };
  std::optional<u32> slot = ring.reserve_slot();
  if (!slot && waits()) {
    wait_until(this, [&] {
      slot = ring.reserve_slot();
      return slot || !_ksq_mbi_endpoint_is_started(endpoint);
    });
  }
  if (!slot) return KSQ_ST_FULL;
  ring.write_slot(*slot, line);
  KSQ_cache_clean(&ring[*slot], ring.entry_size());
  // If notifications were lost, send_unanswered_messages() also notifies the host of this entry.
  if (!is_remote_awake || may_have_lost_messages) return KSQ_ST_OK;

  const u64 message = entry_ready_message(*slot);
  KSQ_status status = KSQ_mbi_endpoint_send_msg(endpoint, message, 0);
  if (status != KSQ_ST_OK && waits()) status = _ksq_mbi_endpoint_answer(endpoint, message);
  if (status != KSQ_ST_OK) free_slot(ring, *slot);
  return status;
}

void SyslogDevice::free_slot(SyslogRing& ring, u32 slot) {
  if (ring.release(slot)) ignore(_ksq_thread_wakeup_all(this));
}

void SyslogDevice::receive(SyslogRequest request) {
  switch (request.command) {
    case kSyslogBuffer: return use_host_buffer(decode_buffer(request.word).address);
    case kSyslogConsumed: return free_slot(active(), request.index);
    case kSetSyslogParameters:
      parameters[0] = request.first_parameter;
      parameters[1] = request.second_parameter;
      return;
    default:
      ignore(KSQ_syslog(kKernelLogLevel, "dev_syslog_mbi", 513, "syslogd: Unknown command received: %u",
                        static_cast<u32>(request.command)));
  }
}

// Uses a buffer from the host. Ignores it if none was requested or if it cannot be mapped; then the host may offer
// another one.
void SyslogDevice::use_host_buffer(u64 address) {
  if (!is_connected || announced) return;
  const u64 size = round_up(address % _ksq_mc_remote_alignment() + host_buffer_size(), kPageSize);
  void* memory;
  if (KSQ_mc_register_remote(address, size, &memory, &host_mapping, KSQ_MC_TRANSIENT) != KSQ_ST_OK) return;
  if (KSQ_mc_assume(host_mapping) != KSQ_ST_OK ||
      !host.format(memory, KSQ_syslog_settings.host_entries, KSQ_syslog_settings.text_size)) {
    ignore(KSQ_mc_destroy(host_mapping));
    return;
  }
  host_buffer = memory;
  announced = true;
  ignore(_ksq_thread_wakeup_all(this));
}

// Called when the power state of one side, the host or the coprocessor, changes. `other_side_is_on` describes the other
// side, since the host reads the log only while both are on. A host that wakes up while the coprocessor is still
// quiesced has not started the log's endpoint yet.
void SyslogDevice::on_power_changed(const KSQ_power_change& change, bool other_side_is_on) {
  if (change.is_idle) return;
  if (change.is_power_up() && other_side_is_on && !is_remote_awake) on_host_wakeup();
  if (change.to >= change.from) return;  // the states are equal if the host has reverted its sleep at once
  if (is_remote_awake) on_host_sleep();
  if (change.resets_session) disconnect_host();
}

// Sends a message, unless the host has stopped the endpoint.
void SyslogDevice::send(u64 message) const {
  const KSQ_status status = _ksq_mbi_endpoint_answer(endpoint, message);
  if (status != KSQ_ST_NOT_READY) check(status);
}

// Sends the ring's layout to the host, and provides or requests shared memory.
void SyslogDevice::announce() const {
  const bool shared_mode = KSQ_syslog_settings.shared_mode;
  SyslogNotification geometry;
  geometry.type = kSyslogBufferLayout;
  geometry.entry_count = shared_mode ? KSQ_syslog_settings.local_entries : KSQ_syslog_settings.host_entries;
  geometry.text_size = KSQ_syslog_settings.text_size;
  const SharedBuffer memory = shared_mode
                                  ? SharedBuffer{_ksq_mc_get_remote_address(local_mapping), local_size}
                                  : SharedBuffer{0, round_up(host_buffer_size(), kPageSize)};
  send(geometry.word);
  send(encode_buffer(memory));
}

// Copies the entries that were written before the host was awake from the local ring to the beginning of the host's
// ring.
void SyslogDevice::copy_early_entries() {
  KSQ_ASSERT(!is_remote_awake, "false == instance->is_remote_awake");
  KSQ_ASSERT(KSQ_syslog_settings.local_entries <= KSQ_syslog_settings.host_entries,
             "instance->max_local_entries <= instance->max_remote_entries");
  KSQ_ASSERT(host.write_index() == 0, "0 == instance->remote_db.wrptr");
  const u32 count = local.write_index();
  std::memcpy(host_buffer, local_buffer, count * local.entry_size());
  KSQ_cache_clean(host_buffer, count * local.entry_size());
  local.reset();
  host.reset(count);
}

// Sends the ring's description, or notifications of all entries that the host has not acknowledged. Called again after
// the host has restarted the endpoint, since it may have discarded these messages.
void SyslogDevice::send_unanswered_messages() {
  const SyslogRing& ring = active();
  u32 end;
  {
    const InterruptGuard masked;  // writers notify the host of all entries from `end` on
    may_have_lost_messages = !_ksq_mbi_endpoint_is_started(endpoint);
    end = ring.write_index();
  }
  if (!announced) return announce();
  // If the endpoint is stopped, its next start repeats all these notifications.
  for (u32 slot = ring.read_index(); slot != end && !may_have_lost_messages; slot = ring.next(slot))
    if (ring.is_readable(slot)) send(entry_ready_message(slot));
}

void SyslogDevice::on_host_wakeup() {
  if (!KSQ_syslog_settings.shared_mode && host_buffer) host.reset();
  if (!announced) {
    wait_until(this, [&] { return _ksq_mbi_endpoint_is_started(endpoint); });
    is_connected = true;
    send_unanswered_messages();
    if (KSQ_syslog_settings.shared_mode) announced = true;
    wait_until(this, [&] { return announced; });  // use_host_buffer() sets it
  }
  const LockGuard guard(lock);
  if (!KSQ_syslog_settings.shared_mode) copy_early_entries();
  is_connected = is_remote_awake = true;
  send_unanswered_messages();
}

// Waits until the host has read the last lines. Lines written meanwhile stay in the local ring until the host returns.
void SyslogDevice::on_host_sleep() {
  u32 written;
  {
    const LockGuard guard(lock);
    written = active().written();
    is_remote_awake = false;
  }
  wait_for_reader(written);
  is_connected = false;
}

void SyslogDevice::disconnect_host() {
  announced = false;
  if (!host_buffer) return;
  KSQ_cache_clean(host_buffer, host_buffer_size());
  host.invalidate();
  ignore(KSQ_mc_destroy(host_mapping));
  host_buffer = nullptr;
}
}  // namespace

KSQ_dev_handle& KSQ_dev_syslog_mbi = device;

KSQ_status _ksq_syslog_write(const SyslogLine* line) { return device.write(line); }
