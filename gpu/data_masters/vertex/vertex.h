// The vertex data master. Its work leaves its results in a parameter buffer, whose memory can run out.
#pragma once
#include "gpu/protocol/memory.h"
#include "gpu/work/data_master.h"

class Vertex : public DataMaster {
 public:
  constexpr Vertex() : DataMaster(kVertex) {}

  bool accept(Channel& channel, Entry& entry) override;
  bool complete(Channel& channel, Entry& entry) override;
  bool may_begin(Channel& channel, Entry& entry) override;
  void select(u32 instance) override;
  bool is_running(u32 instance) const override;
  bool stop(u32 instance, u32 reason) override;
  void lose(u32 instance) override;
  void lose_stopped(Entry& entry) override;
  std::span<GpuProgress> progress() const override;

  void serve_memory();                         // interrupt thread: some may be missing, or be there again
  void part_rendered(u32 channel, u32 stamp);  // of this work
  void memory_returned(u32 slot);              // pixel work has rendered what is in this buffer
  bool is_asked_about(u32 number) const;       // the host, for a partial render

 private:
  struct Waiting;
  void serve_events();
  void begin_partial_render(const Waiting& waiting);
  void ask_host(const Waiting& waiting);
  void take_back_question(u32 number);
  void try_to_go_on(const Waiting& waiting);

  u32 rendering_ = 0;  // instances whose pixel work still has to render a part
  u32 asked_for_ = 0;  // the instance that the host was asked about
};
extern Vertex kpqVertex;
