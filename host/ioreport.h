// The coprocessor's reports: counters in channels, in a buffer that the host provides.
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
  bool has_new_names;  // of elements

  struct Element {
    std::string name;  // empty in a simple channel
    u64 value;
    u64 second = 0;  // of a state channel
  };
  std::vector<Element> elements;
};

// What can be read of the buffer; nothing without its mark.
std::vector<ReportChannel> read_report(std::span<const std::byte> memory);
std::string to_text(std::span<const ReportChannel> channels);

class IoReports {
 public:
  IoReports(Endpoint& endpoint, SharedMemory& memory);

  void refresh();  // the coprocessor samples all channels anew
  u32 refreshes() const { return refreshes_; }

  std::vector<ReportChannel> channels() const;
  std::optional<ReportChannel> channel(std::string_view id) const;

  bool acknowledges = true;  // a new channel; the coprocessor waits for it

  const Buffer& buffer() const { return buffer_; }

 private:
  void receive(u64 word);

  Endpoint& endpoint_;
  SharedMemory& memory_;
  Buffer buffer_;
  u32 refreshes_ = 0;
};

}  // namespace host
