// One direction of a device's data, as the host sees it: buffers go in, completions come back. Each buffer is cut into
// pieces that lie within a page; the shim channel moves them.
#pragma once
#include "dmashim/host_endpoint.h"
#include "dmashim/page.h"
#include "dmashim/ring.h"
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

  bool is_done() const { return completed >= length; }
  void restart();
  void print() const;  // into the crash dump
};

enum EndpointState : u32 {
  kStateUninitialized,
  kStateException,  // no FIFO configuration yet
  kStateInactive,   // no buffers
  kStateActive,
  kStatePaused,
};

class DmaEndpoint final : public HostEndpoint {
 public:
  DmaEndpoint(u32 index, ShimChannel& channel);

  void dump() override;
  void service() override;       // accounts for pages that came back and retires buffers
  void post_service() override;  // cuts buffers into pages and reports finished ones
  void handle_message(HostMessage request) override;

  // For the channel, also in interrupt context.
  bool has_page() const { return !shim_queue_.is_empty(); }
  PageRecord* take_page() { return shim_queue_.pop(); }

 private:
  friend void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page);
  friend void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page);
  static constexpr u32 kBuffers = 32, kPages = 16, kWindowSlot = 4096;

  void configure(HostMessage request);
  void enqueue(HostMessage request);
  void query(HostMessage request);
  void stop(HostMessage request);
  void pause(HostMessage request);
  void resume(HostMessage request);

  bool describe(BufferRecord& buffer, u32 unit) const;
  void collect_pages();
  void retire_buffers();
  bool start_buffer();
  void cut_piece();
  void segment();
  void retire();
  void complete(BufferRecord& buffer);
  void become_inactive();
  BufferRecord* buffer_in_progress() const;
  void count_position(s64 position, u64 now);
  void flush_buffers(u64 now);
  void release_shim_queue();
  void send_stop_notice();

  template <typename Action>
  void for_each_unfinished(Action action) const;  // oldest first, until the action answers true

  ShimChannel& channel_;
  EndpointState state_ = kStateException;
  bool refuses_ = false;  // after an overrun
  FifoConfiguration configuration_{};

  BufferRecord buffers_[kBuffers];
  Ring<BufferRecord, kBuffers> free_, pending_, segmented_, completed_;
  BufferRecord* segmenting_ = nullptr;
  u32 page_index_ = 0;  // in the segmenting buffer
  PageEntry page_{};    // what is left of that page entry
  u32 cut_ = 0;         // bytes of the segmenting buffer so far
  BufferRecord* retiring_ = nullptr;

  PageRecord pages_[kPages];
  Ring<PageRecord, kPages> free_pages_, shim_queue_, completed_pages_;
};

void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page);
void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page);

// The next piece of a stretch of memory, and how it is mapped.
struct Piece {
  u32 length;
  u32 attribute;
};
Piece next_piece(u64 address, u32 left, u32 cache_line, Direction direction);
