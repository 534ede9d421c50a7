// Endpoint 1 on the route to the host, or endpoint 6 on a route to another coprocessor. It announces the crash log's
// address and receives requests to write a log.
#include <cstdlib>

#include "common/writer.h"
#include "kernel/assert.h"
#include "kernel/core/wait.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/image/link.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/vm.h"
#include "kernel/power/power.h"
#include "kernel/protocol/buffer_word.h"

CrashlogSettings KSQ_crashlog_settings;

namespace {
constexpr u64 kPeerBufferSize = 4096;

struct {
  bool started = false;
  _ksq_endpoint_handle endpoint = 0;
  void* buffer = nullptr;
  u64 size = 0;
  u64 physical = 0;                               // physical address of the log
  KSQ_mc_cookie mapping = KSQ_MC_INVALID_COOKIE;  // mapping of the host's buffer
} state;

bool receive(void*, u64 message) {
  constexpr u64 payload = (u64{1} << 56) - 1;
  switch (message & payload) {
    case KSQ_CRASH_MESSAGE_LOG_STOP:
    case KSQ_CRASH_MESSAGE_LOG: _ksq_crashlog_message_log(message & payload); return true;
    case kClearCrashLogMessage: _ksq_crashlog_clear(); return true;
    default: return false;  // keeps the message in the queue, where request_host_buffer() reads the answer
  }
}

// Uses a buffer that the host offers. If the buffer is unsuitable, the image continues without one.
void use_host_buffer(SharedBuffer offer) {
  if (offer.size < kMinCrashBufferSize) return;
  void* address = nullptr;
  KSQ_mc_cookie mapping = KSQ_MC_INVALID_COOKIE;
  if (KSQ_mc_register_remote(offer.address, offer.size, &address, &mapping, KSQ_MC_TRANSIENT) != KSQ_ST_OK)
    return;
  if (KSQ_mc_assume(mapping) != KSQ_ST_OK || _ksq_crashlog_set_buffer(address, offer.size) != KSQ_ST_OK) {
    ignore(KSQ_mc_destroy(mapping));
    return;
  }
  state.buffer = address;
  state.size = offer.size;
  state.physical = offer.address;
  state.mapping = mapping;
}

void request_host_buffer() {
  ignore(_ksq_crashlog_set_buffer(nullptr, 0));
  u64 answer = 0;
  while (KSQ_mbi_endpoint_receive_msg(state.endpoint, &answer, 0) == KSQ_ST_OK) {
  }  // discards messages from before the request
  KSQ_status status = KSQ_mbi_endpoint_send_msg(
      state.endpoint, encode_buffer({0, KSQ_crashlog_settings.size}), KSQ_WAIT_FOREVER);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  status = KSQ_mbi_endpoint_receive_msg(state.endpoint, &answer, KSQ_WAIT_FOREVER);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  use_host_buffer(decode_buffer(answer));
}

void return_host_buffer() {
  ignore(_ksq_crashlog_set_buffer(nullptr, 0));
  if (state.mapping == KSQ_MC_INVALID_COOKIE) return;
  const KSQ_status status = KSQ_mc_destroy(state.mapping);
  KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
  state.mapping = KSQ_MC_INVALID_COOKIE;
  state.buffer = nullptr;
}

void on_power_changed(void*, const KSQ_power_change& change) {
  if (!change.resets_session) return;
  if (change.is_power_up()) {
    if (KSQ_crashlog_settings.host_provides_buffer) return request_host_buffer();
    const KSQ_status status = KSQ_mbi_endpoint_send_msg(
        state.endpoint, encode_buffer({state.physical, state.size}), KSQ_WAIT_FOREVER);
    KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  } else if (change.is_power_down() && KSQ_crashlog_settings.host_provides_buffer) {
    return_host_buffer();
  }
}

struct MemoryMap {
  Writer writer;
  void add(u64 address, u64 size) {
    // Translates the address of the last byte instead of the first: if the image begins at address 0, its first page is
    // not mapped.
    const u64 end = KSQ_vm_virt_to_phys(reinterpret_cast<const void*>(address + size - 1)) + 1;
    if (!writer.write(CrashMapping{address, end - size, static_cast<u32>(size)})) _ksq_crashlog_truncated();
  }
};

// Describes the location of the image's memory for the host.
u32 write_memory_map(void*, u8* output, u32 capacity) {
  MemoryMap map{Writer({output, capacity})};
  const u64 code = link_symbol_value(__ksq_image_start);
  const u64 data = link_symbol_value(__ksq_data_start);
  map.add(code, link_symbol_value(__ksq_text_end) - code);
  map.add(data, link_symbol_value(__ksq_data_end) - data);
  _ksq_vm_for_each_mapping(
      [](void* context, u32 region, u64 address, u64 pages) {
        if (region == KSQ_VM_DEVICES || region == KSQ_VM_CODE || region == KSQ_VM_DATA) return;
        static_cast<MemoryMap*>(context)->add(address, pages * kPageSize);
      },
      &map);
  return map.writer.used();
}

KSQ_status make_local_buffer(u64 size) {
  void* const buffer = std::aligned_alloc(kPageSize, size);
  if (!buffer) return KSQ_ST_NO_MEMORY;
  KSQ_status status = KSQ_mc_register_local(buffer, size, &state.mapping, KSQ_MC_CACHED);
  if (status == KSQ_ST_OK) status = _ksq_crashlog_set_buffer(buffer, size);
  if (status != KSQ_ST_OK) {
    ignore(KSQ_mc_destroy(state.mapping));
    std::free(buffer);
    return status;
  }
  state.buffer = buffer;
  state.size = size;
  state.physical = _ksq_mc_get_remote_address(state.mapping);
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status _ksq_crashlog_mbi_init(u32 endpoint_handle) {
  const u32 endpoint = endpoint_number(endpoint_handle);
  if (endpoint != KSQ_EP_CRASHLOG && endpoint != KSQ_EP_PEER_CRASHLOG) return KSQ_ST_INVALID;
  if (state.started) return KSQ_ST_OK;
  KSQ_crashlog_init();
  KSQ_status status = KSQ_crashlog_register_handler(kCrashMemoryMap, 0x200, write_memory_map, nullptr);
  if (status != KSQ_ST_OK) return status;

  state.endpoint = endpoint_handle;
  const u64 size = endpoint == KSQ_EP_CRASHLOG ? KSQ_crashlog_settings.size : kPeerBufferSize;
  if (!KSQ_crashlog_settings.host_provides_buffer) status = make_local_buffer(round_up(size, kPageSize));
  if (status == KSQ_ST_OK) status = KSQ_mbi_endpoint_attach(endpoint_handle, receive, nullptr);
  if (status == KSQ_ST_OK) status = _ksq_power_register_sleep_callback(on_power_changed, nullptr);
  state.started = status == KSQ_ST_OK;
  return status;
}

// Runs with interrupts masked while the image may be crashing, so it can only retry in a loop.
void _ksq_crashlog_mbi_notify(const void* buffer, u64 length) {
  if (!state.started) return;
  KSQ_cache_clean(buffer, length);
  const u64 message = encode_buffer({state.physical, length});
  KSQ_status status;
  do status = KSQ_mbi_endpoint_send_msg(state.endpoint, message, 0);
  while (status == KSQ_ST_FULL);
}
