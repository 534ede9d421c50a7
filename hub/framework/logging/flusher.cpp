#include "hub/framework/logging/flusher.h"

#include "hub/framework/shared_region.h"
#include "kernel/assert.h"
#include "kernel/host/route_table.h"
#include "kernel/memory/mc.h"
#include "kernel/protocol/buffer_word.h"

constinit LogFlusher HMX_log_flusher;
LogConsumer& KSQ_log_consumer = HMX_log_flusher;

void LogFlusher::start(RunLoop& run_loop, _ksq_endpoint_handle endpoint) {
  endpoint_ = endpoint;
  has_records_.setAction<&LogFlusher::flush>(this, run_loop);
  const auto on_change = [](void* context, bool started) {
    if (!started) return;
    LogFlusher& flusher = *static_cast<LogFlusher*>(context);
    __atomic_store_n(&flusher.is_endpoint_restarted_, true, __ATOMIC_RELAXED);
    flusher.notify();
  };
  KSQ_require(_ksq_mbi_endpoint_watch(endpoint, on_change, this));
  log_.set_memory(request_host_memory());
  KSQ_require(KSQ_mbi_endpoint_attach(endpoint, on_word, this));
}

// Waits until the host provides memory that can be mapped. Other messages, such as a request to read the log, are
// ignored. The request is repeated if the host has restarted the endpoint, because it may have discarded the first one.
std::span<std::byte> LogFlusher::request_host_memory() {
  constexpr u64 kWanted = 65536;
  constexpr u32 kCheckInterval = 1'000'000;  // in microseconds
  SharedRegion region;
  for (bool must_request = true; !region.memory;) {
    if (must_request)
      KSQ_require(KSQ_mbi_endpoint_send_msg(endpoint_, encode_buffer({0, kWanted}), KSQ_WAIT_FOREVER));
    u64 answer;
    if (KSQ_mbi_endpoint_receive_msg(endpoint_, &answer, kCheckInterval) == KSQ_ST_OK) {
      const SharedBuffer lent = decode_buffer(answer);
      (void)HMX_shared_region_map(region, lent.address, static_cast<u32>(lent.size));
    }
    must_request = __atomic_exchange_n(&is_endpoint_restarted_, false, __ATOMIC_RELAXED);
  }
  KSQ_require(KSQ_mc_assume(region.cookie));
  return {region.memory, region.size};
}

KSQ_status LogFlusher::attach(LogCoalescer& coalescer) {
  coalescer.next = coalescers_;
  __atomic_store_n(&coalescers_, &coalescer, __ATOMIC_RELEASE);
  return KSQ_ST_OK;
}

bool LogFlusher::on_word(void* context, u64 message) {
  LogFlusher& flusher = *static_cast<LogFlusher*>(context);
  const PackedLogWord word{message};
  if (word.request == kLogRead)
    __atomic_store_n(&flusher.host_has_read_, static_cast<u32>(word.index), __ATOMIC_RELAXED);
  flusher.notify();
  return true;
}

void LogFlusher::setPaused(bool on) {
  is_paused_ = on;
  if (!on) notify();
}

void LogFlusher::flush() {
  log_.confirm_read(__atomic_exchange_n(&host_has_read_, kNoNews, __ATOMIC_RELAXED));
  move_records_to_host();
  if (is_paused_ || !_ksq_mbi_endpoint_is_started(endpoint_)) return;
  // When the host stopped the endpoint, it may have discarded the last announcement.
  const bool repeats = __atomic_exchange_n(&is_endpoint_restarted_, false, __ATOMIC_RELAXED);
  if (log_.is_being_read() ? !repeats : !log_.has_unannounced_entries()) return;
  ignore(_ksq_mbi_endpoint_answer(endpoint_, log_.mark_entries_announced().word));
}

// Moves complete records to the host's memory. Records that do not fit stay in their coalescer until the host has read.
void LogFlusher::move_records_to_host() {
  for (LogCoalescer* from = coalescers_; from; from = from->next)
    if (const auto entries = from->written(); entries.count && log_.write(*from, entries) == KSQ_ST_OK)
      from->release(entries);
}
