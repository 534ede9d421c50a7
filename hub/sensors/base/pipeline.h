// The stages that a sensor's reports pass before they are delivered. A stage that is busy keeps those that come meanwhile,
// and the oldest are lost when there are too many. Without stages an event costs no memory but its sender's.
#pragma once
#include <span>

#include "common/list.h"
#include "common/types.h"

// Space for reports, each with room for what the stages add to it.
struct HMX_buffer_geometry {
  constexpr HMX_buffer_geometry(u32 count, u32 header_size, u32 payload_size)
      : count(count), header_size(header_size), payload_size(payload_size) {}

  u32 count, header_size, payload_size;
  u32 entry_size = sizeof(u32[6]) + rounded(header_size) + rounded(payload_size);
  u32 size = count * entry_size;

  static constexpr u32 rounded(u32 size) { return (size + 3) & ~3u; }
};

class PipelineEvent : public Link<PipelineEvent> {
 public:
  struct Part {  // of an entry: where it lies in the data, its room and what of it is used
    u32 offset, size, used;
  };
  struct Entry {
    Part header, payload;
  };

  PipelineEvent(const HMX_buffer_geometry& geometry, std::span<std::byte> buffer) : geometry_(geometry) {
    useBuffer(buffer);
  }
  void useBuffer(std::span<std::byte> buffer);  // of the caller, who keeps it as long as this; 4-byte aligned

  std::span<Entry> entries() const { return {reinterpret_cast<Entry*>(buffer_.data()), geometry_.count}; }
  std::span<std::byte> bytes_of(const Part& part) const { return data().subspan(part.offset, part.size); }

  void put(std::span<const std::byte> report);  // into the first entry
  template <typename Use>
  void for_each_report(Use use) const {
    for (const Entry& entry : entries())
      if (entry.header.used) use(std::span<const std::byte>(bytes_of(entry.header).first(entry.header.used)));
  }

  PipelineEvent* keep();  // itself, or a copy if it lies in its sender's buffer
  void release();         // `_hmx_buffer_release`

 private:
  std::span<std::byte> data() const { return buffer_.subspan(geometry_.count * sizeof(Entry)); }

  const HMX_buffer_geometry geometry_;
  std::span<std::byte> buffer_;
  bool is_callers_ = true;
};

class PipelineConsumer {
 public:
  virtual HMX_buffer_geometry needs() const = 0;  // of the events that it takes
  virtual u32 queue_limit() const = 0;            // more may not wait for it
  virtual bool offer(PipelineEvent& event) = 0;   // false: it is busy

 protected:
  ~PipelineConsumer() = default;
};

class PipelineManager {
 public:
  using Sink = void (*)(void* context, const PipelineEvent& event);

  constexpr explicit PipelineManager(u32 report_size)
      : report_size(report_size), geometry_{1, report_size, 0} {}

  void set_sink(Sink sink, void* context) {
    sink_ = sink;
    context_ = context;
  }
  void append(PipelineConsumer& consumer);  // as the last stage
  void run(PipelineEvent& event);

  bool has_stages() const { return stages_.first_or_null(); }
  const HMX_buffer_geometry& event_geometry() const { return geometry_; }

  // Before events pass, when there are other stages or reports.
  friend void HMX_pipeline_drop_queued(PipelineManager& pipeline);
  friend void HMX_pipeline_summarize(PipelineManager& pipeline);  // what the stages need of an event

  u32 report_size;  // 0: it has no reports yet

 private:
  struct Stage : Link<Stage> {
    explicit Stage(PipelineConsumer& consumer) : consumer(consumer) {}

    void drop_down_to(u32 count);
    void trim();
    void append(PipelineEvent& event);

    PipelineConsumer& consumer;
    List<PipelineEvent, PipelineEvent> queue;
    u32 count = 0;
  };

  bool move_waiting();
  void pass_on(Stage& from, PipelineEvent& event);
  void finish(PipelineEvent& event);

  Sink sink_ = nullptr;
  void* context_ = nullptr;
  List<Stage, Stage> stages_;
  HMX_buffer_geometry geometry_;
};
