// Moves the records of all coalescers to the host's memory and notifies the host.
#pragma once
#include "hub/framework/dram/event_source.h"
#include "hub/framework/logging/persistent_log.h"
#include "kernel/host/endpoint.h"

class LogFlusher final : public LogConsumer {
 public:
  // Starts the transfer. Blocks until the host has provided the memory for the log.
  void start(RunLoop& run_loop, _ksq_endpoint_handle endpoint);

  KSQ_status attach(LogCoalescer& coalescer) override;
  void notify() override { has_records_.request(); }
  void setPaused(bool on);  // the host is not notified while this is paused

 private:
  static constexpr u32 kNoNews = ~u32{0};

  static bool on_word(void* flusher, u64 word);
  std::span<std::byte> request_host_memory();
  void flush();
  void move_records_to_host();

  DRAMRunLoopEventSource2 has_records_;
  PersistentLog log_;
  LogCoalescer* coalescers_ = nullptr;
  _ksq_endpoint_handle endpoint_ = 0;
  // Position up to which the host has read; kNoNews: no message about this since the last check.
  u32 host_has_read_ = kNoNews;
  bool is_paused_ = false;
  bool is_endpoint_restarted_ = false;  // the host has started the endpoint again after it had stopped it
};
extern LogFlusher HMX_log_flusher;
