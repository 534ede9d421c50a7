// Stages that process a sensor's reports before the reports are delivered. Reports wait in front of a busy stage; if
// there are too many, the oldest reports are dropped. A report is only copied to the heap while it waits.
//
// No image adds stages, so all reports go directly to the sink: a function of the sensor's driver.
#pragma once
#include <span>

#include "common/list.h"
#include "common/types.h"

// Layout of a buffer for several reports, including the space that the stages need.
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
  struct EntryPart {  // a part of an entry: offset in the data, capacity and used size
    u32 offset, size, used;
  };
  struct Entry {
    EntryPart header, payload;
  };

  PipelineEvent(const HMX_buffer_geometry& geometry, std::span<std::byte> buffer) : geometry_(geometry) {
    useBuffer(buffer);
  }
  // Uses a buffer of the caller, which must be aligned to 4 bytes and stay valid.
  void useBuffer(std::span<std::byte> buffer);

  std::span<Entry> entries() const { return {reinterpret_cast<Entry*>(buffer_.data()), geometry_.count}; }
  std::span<std::byte> bytes_of(const EntryPart& part) const {
    return data().subspan(part.offset, part.size);
  }

  void write_report(std::span<const std::byte> report);  // writes the report to the first entry
  template <typename Use>
  void for_each_report(Use use) const {
    for (const Entry& entry : entries())
      if (entry.header.used) use(std::span<const std::byte>(bytes_of(entry.header).first(entry.header.used)));
  }

  PipelineEvent* retain();  // returns an event that stays valid: a copy if the buffer belongs to the caller
  void release();           // frees the event if it is a copy that retain() has made

 private:
  std::span<std::byte> data() const { return buffer_.subspan(geometry_.count * sizeof(Entry)); }

  const HMX_buffer_geometry geometry_;
  std::span<std::byte> buffer_;
  bool is_callers_ = true;
};

class PipelineConsumer {  // a stage
 public:
  // Returns the layout of the events that this stage can process.
  virtual HMX_buffer_geometry required_geometry() const = 0;
  virtual u32 max_queued_events() const = 0;           // returns the maximum number of waiting events
  virtual bool try_process(PipelineEvent& event) = 0;  // returns false if the stage is busy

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
  void append(PipelineConsumer& consumer);  // adds a stage behind all others
  void run(PipelineEvent& event);

  bool has_pipeline_stages() const { return stages_.first_or_null(); }
  const HMX_buffer_geometry& event_buffer_geometry() const { return geometry_; }

  // The following functions must be called after the stages or the reports have changed, before the next event.
  friend void HMX_pipeline_drop_queued(PipelineManager& pipeline);
  // Calculates the buffer layout that satisfies all stages.
  friend void HMX_pipeline_summarize(PipelineManager& pipeline);

  u32 report_size;  // 0: the sensor has no reports yet

 private:
  struct Stage : Link<Stage> {
    explicit Stage(PipelineConsumer& consumer) : consumer(consumer) {}

    void trim_queue(u32 count);
    void trim();
    void append(PipelineEvent& event);

    PipelineConsumer& consumer;
    List<PipelineEvent, PipelineEvent> queue;
    u32 count = 0;
  };

  bool process_waiting_event();
  void forward_event(Stage& from, PipelineEvent& event);
  void finish(PipelineEvent& event);

  Sink sink_ = nullptr;
  void* context_ = nullptr;
  List<Stage, Stage> stages_;
  HMX_buffer_geometry geometry_;
};
