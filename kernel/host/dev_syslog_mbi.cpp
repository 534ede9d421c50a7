#include "kernel/host/dev_syslog_mbi.h"

#include <cstdlib>
#include <cstring>

#include "kernel/devices/devices.h"
#include "kernel/devices/method_run.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/syslog.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/page.h"
#include "kernel/power/platform.h"
#include "kernel/power/power.h"
#include "kernel/protocol/buffer_word.h"
#include "kernel/threads/wait.h"

SyslogSettings KSQ_syslog_settings;

namespace {
struct SyslogDevice : KSQ_dev_handle {
  using KSQ_dev_handle::KSQ_dev_handle;
  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status write(const SyslogLine* line);

  KSQ_status start(u32 route, KSQ_workloop* workloop);
  KSQ_status make_local_ring();
  KSQ_status drain();
  KSQ_status write_entry(const SyslogLine& line);
  void receive(SyslogRequest request);
  void take_host_buffer(u64 address);
  void release_host_buffer();
  void power_changed(u32 from, u32 to);
  void host_wakes();
  void announce();
  void send(u64 message) const;
  void copy_early_entries();
  void host_sleeps(bool deep);

  SyslogRing& active() { return KSQ_syslog_settings.shared_mode ? local : host; }
  bool has_host_buffer() const { return host_address != ~u64{0}; }
  u64 host_buffer_size() const {
    return syslog_entry_size(KSQ_syslog_settings.text_size) * KSQ_syslog_settings.host_entries;
  }

  _ksq_lock lock;  // writers; the receive handler and interrupt handlers go without
  SyslogRing local, host;
  void* local_buffer = nullptr;
  u64 local_size = 0;
  KSQ_mc_cookie local_mapping = nullptr, host_mapping = nullptr;
  u64 host_address = ~u64{0};
  void* host_buffer = nullptr;
  _ksq_endpoint_handle endpoint = 0;
  KSQ_event_source source{};
  bool is_remote_awake = false;  // entries go to the host as they are written
  bool announced = false;        // the host knows the ring's geometry
  u32 parameters[2]{};           // set by the host
};

KSQ_METHODS kSyslogMethods[] = {method<&SyslogDevice::control>, _ksq_dev_bad_method, _ksq_dev_bad_method,
                                method<&SyslogDevice::write>};
constinit SyslogDevice device{RegisterWindow{}, kSyslogMethods};

u32 serve_endpoint(void* context) {
  auto* self = static_cast<SyslogDevice*>(context);
  for (SyslogRequest request; KSQ_mbi_endpoint_receive_msg(self->endpoint, &request.word, 0) == KSQ_ST_OK;)
    self->receive(request);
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
    local_size = round_up(local_size, 4096);
    if (settings.preset_buffer && settings.preset_size < local_size) return KSQ_ST_TOO_SMALL;
    local_buffer = settings.preset_buffer ? settings.preset_buffer
                                          : std::aligned_alloc(_ksq_mc_remote_alignment(), local_size);
  }
  if (!local_buffer) return KSQ_ST_NO_MEMORY;
  const KSQ_status status = KSQ_mc_register_local(local_buffer, local_size, &local_mapping, KSQ_MC_CACHED);
  if (status != KSQ_ST_OK) return status;
  local.format(local_buffer, settings.local_entries, settings.text_size);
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
  const auto power_callback = [](void* context, u32 from, u32 to, u32) {
    static_cast<SyslogDevice*>(context)->power_changed(from, to);
  };
  status = KSQ_power_register_callback(power_callback, this);
  return status != KSQ_ST_OK ? status : _ksq_power_register_ap_callback(power_callback, this);
}

// Blocks until the host has consumed what is written so far.
KSQ_status SyslogDevice::drain() {
  if (!_ksq_mbi_endpoint_is_started(endpoint)) return KSQ_ST_NOT_READY;
  const LockGuard guard(lock);
  const u32 end = active().write_index();
  wait_until(this, [&] { return active().has_consumed(end); });
  return KSQ_ST_OK;
}

KSQ_status SyslogDevice::write(const SyslogLine* line) {
  if (!_ksq_mbi_endpoint_is_started(endpoint)) return KSQ_ST_NOT_READY;
  if (KSQ_arch_in_thread_context()) {
    const LockGuard guard(lock);
    return write_entry(*line);
  }
  if (KSQ_lock_owner(&lock)) return KSQ_ST_BUSY;
  return write_entry(*line);
}

KSQ_status SyslogDevice::write_entry(const SyslogLine& line) {
  const bool may_wait =
      !SyslogLevel{line.level}.do_not_wait && is_remote_awake && KSQ_arch_in_thread_context();
  SyslogRing& ring = is_remote_awake ? active() : local;
  if (ring.is_full()) {
    if (!may_wait) return KSQ_ST_FULL;
    wait_until(this, [&] { return !ring.is_full(); });
  }
  const u32 slot = ring.take();
  ring.fill(slot, line);
  KSQ_cache_clean(&ring[slot], ring.entry_size());
  if (!is_remote_awake) return KSQ_ST_OK;

  SyslogNotice notice;
  notice.type = kSyslogEntryReady;
  notice.index = slot;
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(endpoint, notice.word, may_wait ? KSQ_WAIT_FOREVER : 0);
  if (status != KSQ_ST_OK) ring.release(slot);
  return status;
}

void SyslogDevice::receive(SyslogRequest request) {
  switch (request.command) {
    case kSyslogBuffer: take_host_buffer(decode_buffer(request.word).address); break;
    case kSyslogConsumed: active().release(request.index); break;
    case kSyslogParameters:
      parameters[0] = request.first_parameter;
      parameters[1] = request.second_parameter;
      return;
    default:
      ignore(KSQ_syslog(kKernelLog, "dev_syslog_mbi", 513, "syslogd: Unknown command received: %u",
                        static_cast<u32>(request.command)));
      return;
  }
  ignore(_ksq_thread_wakeup_all(this));
}

// A buffer that cannot be mapped is refused: the host may offer another.
void SyslogDevice::take_host_buffer(u64 address) {
  if (has_host_buffer()) return;
  const u64 size = round_up(address % _ksq_mc_remote_alignment() + host_buffer_size(), 4096);
  if (KSQ_mc_register_remote(address, size, &host_buffer, &host_mapping, KSQ_MC_TRANSIENT) != KSQ_ST_OK)
    return;
  if (KSQ_mc_assume(host_mapping) != KSQ_ST_OK) {
    ignore(KSQ_mc_destroy(host_mapping));
    return;
  }
  host.format(host_buffer, KSQ_syslog_settings.host_entries, KSQ_syslog_settings.text_size);
  host_address = address;
}

void SyslogDevice::release_host_buffer() {
  if (!has_host_buffer()) return;
  KSQ_cache_clean(host_buffer, host_buffer_size());
  host.forget();
  ignore(KSQ_mc_destroy(host_mapping));
  host_address = ~u64{0};
}

void SyslogDevice::power_changed(u32 from, u32 to) {
  if (from == to || from == KSQ_POWER_NAP || to == KSQ_POWER_NAP) return;
  // While the coprocessor is quiesced, a host that wakes has not started the endpoint.
  const bool is_on =
      _ksq_power_local_state() == KSQ_POWER_ON || _ksq_power_state_being_entered() == KSQ_POWER_ON;
  if (to == KSQ_POWER_ON && is_on && KSQ_power_remote_state() == KSQ_POWER_ON && !is_remote_awake)
    host_wakes();
  if (to < from && is_remote_awake) host_sleeps(is_deep(to));
}

void SyslogDevice::send(u64 message) const {
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(endpoint, message, KSQ_WAIT_FOREVER);
  KSQ_CHECK(!KSQ_ST_IS_ERROR(status), "KSQ_ST_IS_ERROR(status) == false");
}

// Tells the host the ring's geometry, and makes sure that there is memory both can see.
void SyslogDevice::announce() {
  const bool shared_mode = KSQ_syslog_settings.shared_mode;
  SyslogNotice geometry;
  geometry.type = kSyslogGeometry;
  geometry.entry_count = shared_mode ? KSQ_syslog_settings.local_entries : KSQ_syslog_settings.host_entries;
  geometry.text_size = KSQ_syslog_settings.text_size;
  send(geometry.word);
  if (shared_mode) {
    send(encode_buffer({_ksq_mc_get_remote_address(local_mapping), local_size}));
  } else if (!has_host_buffer()) {
    send(encode_buffer({0, round_up(host_buffer_size(), 4096)}));
    wait_until(this, [&] { return has_host_buffer(); });
  }
  announced = true;
}

// What was written before the host could read comes first in its ring.
void SyslogDevice::copy_early_entries() {
  KSQ_ASSERT(!is_remote_awake, "false == instance->is_remote_awake");
  KSQ_ASSERT(KSQ_syslog_settings.local_entries <= KSQ_syslog_settings.host_entries,
             "instance->max_local_entries <= instance->max_remote_entries");
  KSQ_ASSERT(host.write_index() == 0, "0 == instance->remote_db.wrptr");
  const u32 count = local.write_index();
  std::memcpy(host_buffer, local_buffer, count * local.entry_size());
  KSQ_cache_clean(host_buffer, count * local.entry_size());
  local.restart();
  host.restart(count);
}

void SyslogDevice::host_wakes() {
  if (!KSQ_syslog_settings.shared_mode && has_host_buffer()) host.restart();
  if (!announced) announce();
  const LockGuard guard(lock);
  if (!KSQ_syslog_settings.shared_mode) copy_early_entries();
  SyslogRing& ring = active();
  const u32 end = ring.write_index();
  for (u32 slot = ring.read_index(); slot != end; slot = ring.next(slot)) {
    SyslogNotice notice;
    notice.type = kSyslogEntryReady;
    notice.index = slot;
    send(notice.word);
  }
  is_remote_awake = true;
}

void SyslogDevice::host_sleeps(bool deep) {
  {
    const LockGuard guard(lock);
    const u32 end = active().write_index();
    is_remote_awake = false;
    wait_until(this, [&] { return active().has_consumed(end); });
  }
  if (!deep) return;
  announced = false;
  if (!KSQ_syslog_settings.shared_mode) release_host_buffer();
}
}  // namespace

KSQ_dev_handle& KSQ_dev_syslog_mbi = device;

KSQ_status _ksq_syslog_write(const SyslogLine* line) { return device.write(line); }
