// Reads the packed log of the always-on processor's services: provides its memory, and expands the records with the
// format strings, which are only in the image file.
#pragma once
#include "host/session.h"
#include "hub/framework/logging/byte_ring.h"
#include "hub/framework/logging/log_format.h"

namespace host {

struct PackedLogLine {
  u64 time;  // in ticks
  u8 level;  // 4: important, 5: error, 7: everything else
  std::string text;
};

class PackedLog {
 public:
  explicit PackedLog(Session& session);

  std::vector<PackedLogLine> lines;
  std::vector<std::vector<std::byte>> trace;   // records of the thread trace
  bool has_line(std::string_view text) const;  // searches for a part of a line

  // Requests all records now, even if they are still too few for the image to announce them.
  void request_new_lines();
  void enable_reading(bool on);
  void stop();   // stops the endpoint, and discards an announcement that was not handled yet
  void start();  // starts the endpoint again

 private:
  void receive(u64 word);
  void read(PackedLogWord news);
  u32 read_batch(u32 index);
  void handle_record(u8 type, const PackedLogEntry& entry, std::span<const std::byte> record);

  Session& session_;
  Endpoint& endpoint_;
  Buffer memory_;
  ByteRing ring_;
  std::optional<u64> unread_;  // the last announcement of new records, stored until the host reads again
  bool is_reading_ = true;
};

// Formats a log record. `arguments` is the record without its first field, the offset of the format string.
std::string format_record(const std::string& format, std::span<const std::byte> arguments);

}  // namespace host
