// One direction of a device's data, as the host sees it: buffers go in, completions come back. Each buffer is cut into
// pieces that lie within a page; the shim channel moves them.
#pragma once
#include "dmashim/host_endpoint.h"
#include "dmashim/host_memory.h"
#include "dmashim/page.h"
#include "dmashim/shim_channel.h"

extern HostMemory segment_list, response_buffer;

struct BufferRecord {
  const PageEntry* pages = nullptr;  // in the segment list
  u32 page_count = 0;
  BufferTimes* response = nullptr;
  u32 completed = 0;  // bytes
  u32 length = 0;     // known when cutting begins
  BufferTimes times{};
  u8 tag = 0;
  bool repeat = false;

  bool is_done() const { return completed == length; }
  void restart();
  void print() const;  // into the crash dump
};

class DmaEndpoint final : public HostEndpoint {
  static constexpr u32 kBuffers = 32, kPages = 16;

 public:
  static constexpr u64 kWindowSize = kPages * kHostPage;

  DmaEndpoint(u32 index, ShimChannel& channel, u64 window);  // the window: virtual space for its pieces

  void dump() override;
  void service() override;       // accounts for pieces that came back and retires buffers
  void post_service() override;  // cuts buffers into pieces and reports finished ones
  void handle_message(HostMessage request) override;

  // For the channel, with interrupts masked.
  bool has_page() const { return !shim_queue_.is_empty(); }
  PageRecord* take_page() { return shim_queue_.pop(); }

 private:
  friend void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page);
  friend void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page);

  void configure(HostMessage request);
  void enqueue(HostMessage request);
  void query(HostMessage request);
  void stop(HostMessage request);
  void pause(HostMessage request);
  void resume(HostMessage request);

  bool describe(BufferRecord& buffer, HostMessage request) const;
  void apply_configuration();
  const BufferRecord* buffer_in_progress() const;
  void end_buffers(u32 bytes_unseen);

  bool start_buffer();
  void cut_piece(u32 cache_line);
  void segment();
  void collect_pages();
  void retire_buffers();
  void complete(BufferRecord& buffer);

  ShimChannel& channel_;
  EndpointState state_ = kStateException;
  bool refuses_ = false;  // after an overrun
  FifoConfiguration configuration_{};
  bool must_configure_ = false;  // before the next stream

  // Each buffer is in one of the rings, or the one being cut.
  BufferRecord buffers_[kBuffers];
  Ring<BufferRecord, kBuffers> free_, pending_, segmented_, completed_;
  BufferRecord* segmenting_ = nullptr;
  u32 next_entry_ = 0;  // of its pages
  PageEntry entry_{};   // what is left of the current one
  u32 cut_ = 0;         // bytes so far

  PageRecord pages_[kPages];
  Ring<PageRecord, kPages> free_pages_, shim_queue_, completed_pages_;
};

void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page);
void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page);
