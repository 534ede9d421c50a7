#include "hub/framework/trace/stream.h"

#include <cstring>

#include "hub/framework/logging/coalescer.h"
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/trace/format.h"
#include "kernel/assert.h"
#include "kernel/devices/method_run.h"
#include "kernel/host/crashlog_sections.h"
#include "kernel/host/endpoint.h"
#include "kernel/image/version.h"
#include "kernel/protocol/image_information.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"

namespace {
constexpr u32 kTraceEndpointNumber = 10, kTraceBufferSize = 24576, kWordsPerReport = 64;
constexpr u8 kLogLevel = 7;

constinit LogCoalescer coalescer;
constinit bool is_ready = false, is_streaming = false;

// The kernel notifies this device when enough words have been collected.
extern const KSQ_dev_method kListenerMethods[1];
struct TraceListener : KSQ_dev_handle {
  constexpr TraceListener() : KSQ_dev_handle({}, kListenerMethods) {}
  KSQ_status control(u32, u64, void*) {
    words.signal();
    return KSQ_ST_OK;
  }
  void apply_request() { HMX_trace_stream_set(is_wanted); }
  void stream(bool on) { _ksq_pulvo_set_listener(this, on ? kWordsPerReport : 0); }

  RunLoopEventSource words{}, request{};
  u32 is_wanted = 0;
};
constinit TraceListener listener;
KSQ_METHODS kListenerMethods[1] = {method<&TraceListener::control>};
constinit RunLoop run_loop;

template <typename Record>
void send(Record& record, u32 length = sizeof(Record)) {
  ignore(HMX_trace_record_send(&record, length));
}

template <u64 size>
void copy_text(char (&to)[size], const char* from) {
  std::strncpy(to, from ? from : "", size - 1);
}
}  // namespace

void BEV_pulvo_init() {
  run_loop.init("pulvo_wl", nullptr, 2048, 13);
  listener.words.init(
      [](void*) -> u32 {
        HMX_trace_stream_drain();
        return 0;
      },
      nullptr);
  listener.request.init<&TraceListener::apply_request>(&listener);
  run_loop.addEventSource(listener.words);
  run_loop.addEventSource(listener.request);
  KSQ_require(_ksq_log_coalescer_init(&coalescer, kTraceRecords, kTraceBufferSize, nullptr));
  is_ready = true;
  const auto on_word = [](void*, u64 word) {
    listener.is_wanted = word == kTraceOn;
    listener.request.signal();
    return true;
  };
  KSQ_require(KSQ_mbi_endpoint_attach(kTraceEndpointNumber, on_word, nullptr));
}

KSQ_status HMX_trace_record_send(void* record, u32 length) {
  static constinit u64 sequence = 0;
  if (!is_ready) return KSQ_ST_NO_DEVICE;
  const u64 number = __atomic_fetch_add(&sequence, 1, __ATOMIC_RELAXED);
  std::memcpy(record, &number, sizeof number);
  return _ksq_log_coalescer_write(&coalescer, kLogLevel, length, record);
}

void HMX_trace_stream_drain() {
  for (TraceWordRecord record; true; record = {}) {
    u32 words[TraceWordRecord::kMaxWords];
    const PulvoChunk piece = _ksq_pulvo_read_words(words);
    const u32 taken = piece.count < TraceWordRecord::kMaxWords ? piece.count : TraceWordRecord::kMaxWords;
    record.was_full = piece.was_full;
    record.count = taken;
    std::memcpy(record.words, words, sizeof words);
    if (taken) send(record, sizeof record - sizeof record.words + taken * u32{sizeof(u32)});
    if (taken < TraceWordRecord::kMaxWords) return;
  }
}

void HMX_trace_snapshot() {
  {
    const LockGuard guard(_ksq_thread_list_lock);
    for (u32 i = 0; i < _ksq_thread_list_size; ++i) {
      const _ksq_thread* const thread = _ksq_thread_list[i];
      if (!thread) continue;
      TracedThread record{.id = thread->id,
                          .waits_for = thread->kq_wait_obj,
                          .state = thread->kq_state,
                          .base_priority = thread->base_priority,
                          .priority = thread->priority,
                          .flags = static_cast<u8>(thread->flags),
                          .name = {}};
      copy_text(record.name, thread->name);
      send(record);
    }
  }
  TraceHeader header{};
  std::memcpy(header.uuid, _ksq_image_information->uuid, sizeof header.uuid);
  copy_text(header.kernel, __ksq_version_string);
  copy_text(header.client, KSQ_client_version_string);
  send(header);
}

void HMX_trace_stream_set(u32 on) {
  if (!is_ready || (on != 0) == is_streaming) return;
  if (on) {
    HMX_trace_stream_drain();
    is_streaming = true;
    listener.stream(true);
    HMX_trace_stream_drain();
    KSQ_thread_yield();
    HMX_trace_snapshot();
  } else {
    HMX_trace_snapshot();
    KSQ_thread_yield();
    HMX_trace_stream_drain();
    is_streaming = false;
    listener.stream(false);
    HMX_trace_stream_drain();
  }
}
