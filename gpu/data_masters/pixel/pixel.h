// The pixel data master. Most of its work renders the geometry that vertex work has stored in a parameter buffer. If
// the buffer is full before the vertex work ends, the pixel work first renders a part, and the rest later.
#pragma once
#include "gpu/protocol/memory.h"
#include "gpu/work/data_master.h"

class PixelMaster : public DataMaster {
 public:
  constexpr PixelMaster() : DataMaster(kPixel) {}

  bool accept(Channel& channel, Entry& entry) override;
  bool complete(Channel& channel, Entry& entry) override;
  void on_entries_completed(const Completion& completion, Channel& channel) override;
  void end_completion_pass() override;
  void select_instance_registers(u32 instance) override;
  bool is_running(u32 instance) const override;
  bool stop(u32 instance, u32 reason) override;
  void mark_work_lost(u32 instance) override;
  std::span<GpuQueueProgress> progress() const override;

  // Requests a partial render for the vertex work of an instance. Returns false if an older request is still pending.
  bool request_partial_render(u32 vertex_instance, const GpuVertexWork& work);
  void cancel_partial_render(u32 vertex_instance);
  // Returns whether pixel work that renders this buffer is running or could run now.
  bool will_free_memory(const GpuParameterBuffer& buffer) const;
  void prepare_dispatch() override;
  bool can_ignore_barrier(const Entry& entry, const GpuBarrier& barrier) const override;

 private:
  bool complete_rendering(Channel& channel, Entry& entry);
  void release_last_parameter_buffer(u32 tag);

  struct PartialRender {
    u32 channel, entry;  // channel and entry of the pixel work
    u32 vertex_channel, vertex_stamp;
    bool is_requested;
  };
  PartialRender requested_[kGpuInstanceCounts[kVertex]]{};
  GpuPointer<GpuParameterBuffer> last_buffer_{};  // the buffer of the last completed work
  u32 partial_renders_ = 0;                       // number of partial renders since the last report
};
extern PixelMaster kpqPixel;

void kpqPixelPartialRender(GpuPixelWork& work, u32 instance);
void end_partial_render(const Entry& entry, GpuPixelWork& work, u32 instance);
