// An endpoint for one direction of a device's data: the host enqueues buffers and is notified when they are complete.
// The endpoint cuts each buffer into pieces that do not cross pages, and the shim channel transfers them.
#pragma once
#include "dmashim/host_endpoint.h"
#include "dmashim/host_memory.h"
#include "dmashim/page.h"
#include "dmashim/shim_channel.h"

extern HostMemory segment_list, response_buffer;

struct BufferRecord {
  static constexpr u64 kStillOpen = ~u64{0};  // value of `times.completed` until all bytes are transferred

  const PageEntry* pages = nullptr;  // the buffer's pages, described in the segment list
  u32 page_count = 0;
  BufferTimestamps* response = nullptr;
  u32 completed = 0;  // number of bytes transferred
  u32 length = 0;  // number of bytes in the buffer; calculated when the endpoint begins to cut it into pieces
  BufferTimestamps times{};
  u8 tag = 0;
  bool repeat = false;

  bool is_done() const { return completed == length; }
  void restart();
  void print() const;  // writes the buffer's state into the crash dump
};

class DmaEndpoint final : public HostEndpoint {
  static constexpr u32 kMaxBuffers = 32, kMaxPages = 16;

 public:
  static constexpr u64 kWindowSize = kMaxPages * kHostPageSize;

  // `window`: virtual address range in which the pieces are mapped.
  DmaEndpoint(u32 index, ShimChannel& channel, u64 window);

  void dump() override;
  void service() override;       // collects transferred pieces, and the buffers that they complete
  void post_service() override;  // cuts new buffers into pieces, and notifies the host of completed buffers
  void handle_message(HostMessage request) override;

  // Called by the channel, with interrupts masked.
  bool has_current_page() const { return !shim_queue_.is_empty(); }
  PageRecord* pop_page() { return shim_queue_.pop(); }

 private:
  friend void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page);
  friend void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page);

  // Handle the host's requests. Return the RequestError for a request that is refused, or 0.
  u32 configure(HostMessage request);
  u32 enqueue(HostMessage request);
  u32 query_position(HostMessage request);
  u32 pause(HostMessage request);
  u32 resume(HostMessage request);
  void stop(HostMessage request);

  bool load_buffer(BufferRecord& buffer, HostMessage request) const;
  void apply_configuration();
  const BufferRecord* buffer_in_progress() const;
  void complete_all_buffers(u32 bytes_unseen);

  bool start_next_buffer();
  void map_next_page();
  void segment();
  void collect_completed_pages();
  void retire_completed_buffers();
  void complete(BufferRecord& buffer);

  ShimChannel& channel_;
  EndpointState state_ = kStateException;
  bool refuses_buffers_ = false;  // refuses further buffers after the host has sent too many
  FifoConfiguration configuration_{};
  bool must_configure_ = false;  // the channel must be configured before the next stream starts

  // Each buffer is either in one of the rings or in `segmenting_`.
  BufferRecord buffers_[kMaxBuffers];
  Ring<BufferRecord, kMaxBuffers> free_, pending_, segmented_, completed_;
  BufferRecord* segmenting_ = nullptr;
  u32 next_entry_ = 0;  // index of the next page entry of `segmenting_`
  PageEntry entry_{};   // the part of the current page entry that has not been cut into pieces yet
  u32 cut_ = 0;         // number of bytes of `segmenting_` that have been divided into pieces

  PageRecord pages_[kMaxPages];
  Ring<PageRecord, kMaxPages> free_pages_, shim_queue_, completed_pages_;
};

void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page);
void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page);
