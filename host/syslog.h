// The coprocessor's system log: provides the ring, reads every entry that is announced and gives its slot back.
#pragma once
#include <deque>
#include <functional>
#include <map>

#include "host/mailbox.h"
#include "host/shared_memory.h"
#include "kernel/protocol/syslog_format.h"

namespace host {

struct LogLine {
  soc::Time time;  // when the host read it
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

  // Of a source file, by its end, which is all that an entry has room for.
  std::function<std::string(const std::string& end)> find_path;

  // A host that does not acknowledge entries keeps their slots, and with them the coprocessor.
  bool acknowledges = true;
  void acknowledge(u32 slot);
  std::vector<u32> unacknowledged;

  bool has_line(std::string_view part) const;  // a line whose text has this in it

  // Geometry of the ring as the coprocessor announced it.
  u32 entry_count() const { return entry_count_; }
  u32 text_size() const { return text_size_; }
  const Buffer& ring() const { return ring_; }

 private:
  void receive(u64 word);
  void read(u32 slot);
  std::string whole_source(const std::string& source);
  void complain(std::string text);
  void add(LogLine line);

  Endpoint& endpoint_;
  const soc::Core& core_;
  SharedMemory& memory_;
  Buffer ring_, loan_;
  u32 entry_count_ = 0, text_size_ = 0;
  std::map<std::string, std::string> paths_;  // found already
};

// The last lines of all images, and then no more of them: for whoever tells of a failure when its machine may be gone.
std::deque<LogLine> take_last_lines();

}  // namespace host
