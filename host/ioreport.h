// Reads the coprocessor's reports: channels with counters, in a buffer that the host provides.
#pragma once
#include <functional>

#include "host/mailbox.h"
#include "host/shared_memory.h"
#include "kernel/protocol/ioreport_format.h"

namespace host {

struct ReportChannel {
  std::string id, name, group;
  IoReportKind kind;
  u32 category;
  u64 unit;
  bool has_new_names;  // names of elements have changed

  struct Element {
    std::string name;  // empty in simple channels
    u64 value;
    u64 second = 0;  // state channels: how often the state was entered
  };
  std::vector<Element> elements;
};

// Returns all channels that are readable, or none if the buffer has no valid header.
std::vector<ReportChannel> read_report(std::span<const std::byte> memory);
std::string to_text(std::span<const ReportChannel> channels);

class IoReports {
 public:
  IoReports(Endpoint& endpoint, SharedMemory& memory);

  void refresh();  // requests new values of all channels
  u32 refresh_count() const { return refreshes_; }

  std::vector<ReportChannel> channels() const;
  std::optional<ReportChannel> channel(std::string_view id) const;

  bool acknowledges = true;  // whether to acknowledge new channels; the coprocessor waits for that

  const Buffer& buffer() const { return buffer_; }

 private:
  void receive(u64 word);

  Endpoint& endpoint_;
  SharedMemory& memory_;
  Buffer buffer_;
  u32 refreshes_ = 0;
};

}  // namespace host
