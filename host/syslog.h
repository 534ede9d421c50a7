// Reads the coprocessor's system log: provides the ring, reads every announced entry and frees its slot.
#pragma once
#include <deque>
#include <functional>
#include <map>

#include "host/mailbox.h"
#include "host/shared_memory.h"
#include "kernel/protocol/syslog_format.h"

namespace host {

struct LogLine {
  soc::Time time;  // when the host read the entry
  SyslogLevel level;
  std::string source;  // file and line
  std::string text;
};
std::string to_text(const LogLine& line);

class Syslog {
 public:
  Syslog(Endpoint& endpoint, const soc::Core& core, SharedMemory& memory);

  std::vector<LogLine> lines;
  std::function<void(const LogLine&)> on_line;

  // Returns the full path of a source file, given the end of the path. Log entries contain only the end of long paths.
  std::function<std::string(const std::string& end)> find_path;

  // If false, the host never frees the slots, so that the coprocessor has to wait once the ring is full.
  bool acknowledges = true;
  void acknowledge(u32 slot);
  std::vector<u32> unacknowledged;

  bool has_line(std::string_view part) const;  // returns whether any line contains this text

  // The ring's geometry as announced by the coprocessor.
  u32 entry_count() const { return entry_count_; }
  u32 text_size() const { return text_size_; }
  const Buffer& ring() const { return ring_; }

 private:
  void receive(u64 word);
  void read(u32 slot);
  std::string complete_source_path(const std::string& source);
  void add_error(std::string text);
  void add(LogLine line);

  Endpoint& endpoint_;
  const soc::Core& core_;
  SharedMemory& memory_;
  Buffer ring_, allocated_;
  u32 entry_count_ = 0, text_size_ = 0;
  std::map<std::string, std::string> paths_;  // maps the end of a path to the result of find_path
};

// Returns the last lines of all images since the previous call. For reports of failures, when the machine may already
// be destroyed.
std::deque<LogLine> extract_last_lines();

}  // namespace host
