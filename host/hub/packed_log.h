// The log of the always-on processor's services: provides the memory for it, reads it, and turns its records back into text
// with the formats that only the image's file has.
#pragma once
#include "host/session.h"
#include "hub/framework/logging/cyclic_bytes.h"
#include "hub/framework/logging/log_format.h"

namespace host {

struct PackedLine {
  u64 time;  // ticks
  u8 level;  // 4 important, 5 an error, 7 the rest
  std::string text;
};

class PackedLog {
 public:
  explicit PackedLog(Session& session);

  std::vector<PackedLine> lines;
  std::vector<std::vector<std::byte>> trace;   // records of the trace of threads
  bool has_line(std::string_view text) const;  // a part of one

  void fetch();  // all that there is, instead of what the coprocessor thinks is enough
  void set_reading(bool on);

 private:
  void receive(u64 word);
  void read(PackedLogWord news);
  u32 read_batch(u32 at);
  void take(u8 type, const PackedLogEntry& entry, std::span<const std::byte> record);

  Session& session_;
  Endpoint& endpoint_;
  Buffer memory_;
  CyclicBytes ring_;
  std::optional<u64> unread_;  // a word that waits until the host reads again
  bool is_reading_ = true;
};

// A format with the arguments of a record, which follow their formats' offset.
std::string expand_record(const std::string& format, std::span<const std::byte> arguments);

}  // namespace host
