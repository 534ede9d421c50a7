#include "sense/touch/device/controller_channel.h"

#include "kernel/memory/cache.h"

bool TouchControllerChannel::start(const ChipChannel& settings, scm_handler done, bool is_called) {
  has_handler_ = done;
  scm_channel_config config = settings.configuration();
  const auto succeeds = [](KSQ_status status) { return status == KSQ_ST_OK; };
  return succeeds(_ksq_scm_configure_channel(&sequencer, number_, &config)) &&
         attach_buffers(static_cast<u32>(sent_.size())) &&
         (!done ||
          succeeds(_ksq_scm_attach_handler(&sequencer, number_, KSQ_SCM_THRESHOLD, 1, done, nullptr))) &&
         (!is_called || succeeds(_ksq_scm_set_trigger_mode(&sequencer, number_, true, false))) &&
         enable(true);
}

bool TouchControllerChannel::attach_buffers(u32 words) {
  KSQ_cache_clean(sent_.data(), words * sizeof(u32));
  return _ksq_dev_attach_buffer(&sequencer, number_, sent_.data(), words) == KSQ_ST_OK &&
         _ksq_scm_set_result_ring(&sequencer, number_, received_.data(), words, words, 1, 0) == KSQ_ST_OK;
}

void TouchControllerChannel::run(u32 words) {
  if (!attach_buffers(words)) return;
  if (has_handler_) arm();
  ignore(_ksq_scm_run(&sequencer, number_));
}

bool TouchControllerChannel::await_result(_ksq_semaphore& ended) {
  constexpr s64 kTimeout = 20'000;  // in microseconds; a run takes less than one millisecond
  // Without a result, the signal belongs to an earlier run that ended after its time limit.
  while (KSQ_semaphore_wait_timeout(&ended, kTimeout) == KSQ_ST_OK)
    if (result_count()) return true;
  return false;
}

u32 TouchControllerChannel::result_count() {
  u32 result_count = 0;
  ignore(_ksq_scm_result_count(&sequencer, number_, &result_count));
  return result_count;
}

std::span<const u32> TouchControllerChannel::next_result() { return scm_next_result(&sequencer, number_); }
void TouchControllerChannel::consume_result() { ignore(_ksq_scm_result_consume(&sequencer, number_, 1)); }

std::span<const u32> TouchControllerChannel::pop_result() {
  const auto words = next_result();
  consume_result();
  return words;
}
