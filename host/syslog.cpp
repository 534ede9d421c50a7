/*
 * Turns the coprocessor's log notifications into lines. Entries can be read once one message has
 * announced the layout and another has settled where the ring is. Reading copies an entry out of
 * its slot, adds the line and then, unless acknowledging is switched off, returns the slot by
 * sending its index. Messages and slots that cannot be read become error lines from "(host)". Each
 * line is also kept in a short list shared by all logs, which outlives them.
 */
#include "host/syslog.h"

#include <algorithm>
#include <utility>

#include "common/reader.h"
#include "host/text.h"
#include "kernel/protocol/buffer_word.h"

namespace host {
namespace {
constexpr const char* kSeverities[] = {"fatal",   "alert",  "critical", "error",
                                       "warning", "notice", "info",     "debug"};
constexpr u32 kErrorSeverity = 3;

std::deque<LogLine> last_lines;
}  // namespace

// Returns the line for a log on the PC, without line feeds at the end of the entry's text.
std::string to_text(const LogLine& line) {
  // If the text has nothing but line feeds, find_last_not_of() returns npos, and adding 1 wraps to
  // 0, which leaves an empty text.
  const std::string_view text = std::string_view(line.text).substr(0, line.text.find_last_not_of('\n') + 1);
  return print("%s %-8s %-24s %s%s", seconds(line.time).c_str(), kSeverities[line.level.severity],
               line.source.c_str(), std::string(text).c_str(), line.level.truncated ? "..." : "");
}

Syslog::Syslog(Endpoint& endpoint, const soc::Core& core, SharedMemory& memory)
    : endpoint_(endpoint), core_(core), memory_(memory) {
  // The handler keeps a pointer to this object, which therefore must not move while messages can
  // arrive.
  endpoint_.on_message([this](u64 word) { receive(word); });
}

void Syslog::receive(u64 word) {
  const SyslogNotification notice{word};
  switch (notice.type) {
    case kSyslogBufferLayout:
      entry_count_ = notice.entry_count;
      text_size_ = notice.text_size;
      return;
    case kSyslogEntryReady: return read(notice.index);
    case kBufferSizeInPages:
    case kBufferSizeInMegabytes: {
      const auto [address, size] = decode_buffer(word);
      // With an address, the coprocessor names an existing buffer and gets no answer. Address 0
      // asks the host to allocate one.
      if (address) {
        ring_ = memory_.at(address, size);
      } else if (const auto answer = memory_.allocate_on_request(word, allocated_)) {
        ring_ = allocated_;
        endpoint_.send(*answer);
      }
      return;
    }
    default: return add_error(print("cannot read message %#lx", word));
  }
}

void Syslog::read(u32 slot) {
  const u64 size = syslog_entry_size(text_size_), offset = slot * size;
  // The layout and the ring come in separate messages, so a slot within the count may still lie
  // beyond the ring. Subtracting avoids a sum that could wrap.
  if (slot >= entry_count_ || offset > ring_.bytes.size() || size > ring_.bytes.size() - offset)
    return add_error(print("slot %u is outside of the ring", slot));
  Reader reader(ring_.bytes.subspan(offset, size));
  const auto entry = reader.read<SyslogEntry>();
  // Comes before add(), so that `on_line` already finds the slot in the list.
  unacknowledged.push_back(slot);
  add({core_.now(),
       {entry.level},
       complete_source_path(text_of(entry.source)),
       text_of(reader.read_bytes(text_size_))});
  // The coprocessor may reuse the slot from here on, so the entry must have been copied by now.
  if (acknowledges) acknowledge(slot);
}

// Completes the path in a source such as "sor_properties.cpp:125", whose beginning did not fit into the entry.
std::string Syslog::complete_source_path(const std::string& source) {
  const auto end_of_path = source.rfind(':');
  // A source that leaves room in its field was not cut: in a field of N bytes, only sources of at
  // least N - 1 characters are completed.
  if (!find_path || source.size() + 1 < sizeof(SyslogEntry::source) || end_of_path == std::string::npos)
    return source;
  // Looks up each end of a path once, whatever find_path returns.
  const auto [known, is_new] = paths_.try_emplace(source.substr(0, end_of_path));
  if (is_new) known->second = find_path(known->first);
  return known->second + source.substr(end_of_path);
}

void Syslog::acknowledge(u32 slot) {
  std::erase(unacknowledged, slot);
  SyslogNotification word;
  word.type = kSyslogEntryReady;
  word.index = slot;
  endpoint_.send(word.word);
}

void Syslog::add_error(std::string text) {
  SyslogLevel level{0};
  level.severity = kErrorSeverity;
  add({core_.now(), level, "(host)", std::move(text)});
}

void Syslog::add(LogLine line) {
  constexpr std::size_t kLastLines = 20;
  // A copy, since the line itself is moved into `lines` below.
  last_lines.push_back(line);
  if (last_lines.size() > kLastLines) last_lines.pop_front();
  lines.push_back(std::move(line));
  if (on_line) on_line(lines.back());
}

bool Syslog::has_line(std::string_view part) const {
  return std::ranges::any_of(lines,
                             [&](const LogLine& line) { return line.text.find(part) != std::string::npos; });
}

std::deque<LogLine> extract_last_lines() { return std::exchange(last_lines, {}); }

}  // namespace host
