// The vertex data master. Its work stores its results in a parameter buffer, which can become full.
#pragma once
#include "gpu/protocol/memory.h"
#include "gpu/work/data_master.h"

class VertexMaster : public DataMaster {
 public:
  constexpr VertexMaster() : DataMaster(kVertex) {}

  bool accept(Channel& channel, Entry& entry) override;
  bool complete(Channel& channel, Entry& entry) override;
  bool may_begin(Channel& channel, Entry& entry) override;
  void select_instance_registers(u32 instance) override;
  bool is_running(u32 instance) const override;
  bool stop(u32 instance, u32 reason) override;
  void mark_work_lost(u32 instance) override;
  void mark_stopped_work_lost(Entry& entry) override;
  std::span<GpuQueueProgress> progress() const override;

  // Called on the interrupt thread: continues vertex work that has been waiting for memory, or tries to obtain more
  // memory for it.
  void handle_memory_requests();
  void on_partial_render_done(u32 channel,
                              u32 stamp);  // call when the partial render for this vertex work is done
  void on_memory_returned(u32 slot);       // call when pixel work has rendered the buffer in this slot
  // Returns whether the host still has to decide if this instance may do a partial render.
  bool awaits_partial_render_decision(u32 number) const;

  u32 resumed = 0;  // how often waiting vertex work has continued without a partial render

 private:
  struct WaitingWork;
  void handle_memory_events();
  void begin_partial_render(const WaitingWork& waiting);
  void ask_host_for_memory(const WaitingWork& waiting);
  void cancel_host_request(u32 number);
  void try_resume(const WaitingWork& waiting);

  u32 rendering_ = 0;            // a bit for each instance that waits for a partial render
  u32 requesting_instance_ = 0;  // the instance of the last request to the host for a partial render
};
extern VertexMaster kpqVertex;
