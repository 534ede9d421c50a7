/*
 * Parses a crash log that may be truncated or corrupt. The header is checked first and decides
 * where the sections end; each section is then cut out by its length and passed, through a table
 * indexed by tag, to a function that fills part of the CrashLog. Problems are noted in the log's
 * damage list and parsing goes on with what is left, so only a wrong magic number yields no
 * result.
 */
#include "host/crashlog.h"

#include <algorithm>
#include <cstring>

#include "common/reader.h"
#include "host/text.h"

namespace host {
namespace {

// Reads all records of a section. Ignores padding at its end, which is shorter than a record.
template <typename Record>
std::vector<Record> read_records(Reader& data) {
  std::vector<Record> records;
  while (data.remaining() >= sizeof(Record)) records.push_back(data.read<Record>());
  return records;
}

// Reads up to `count` addresses. Padding at the section's end can be as long as an address, and is then returned as 0.
std::vector<u64> read_addresses(Reader& data, std::size_t count = ~std::size_t{0}) {
  std::vector<u64> addresses;
  while (addresses.size() < count && data.remaining() >= sizeof(u64)) addresses.push_back(data.read<u64>());
  return addresses;
}

// The first non-empty text becomes the message and the next one the application's text. A further
// section would replace the latter.
void read_message_section(CrashLog& log, Reader data) {
  data.read<u32>();
  std::string& text = log.message.empty() ? log.message : log.application_text;
  text = text_of(data.read_bytes(data.remaining()));
}

void read_version(CrashLog& log, Reader data) {
  log.uuid = data.read<decltype(log.uuid)>();
  log.version = text_of(data.read_bytes(data.remaining()));
}

void read_time(CrashLog& log, Reader data) { log.time = data.read<u64>(); }

void read_registers(CrashLog& log, Reader data) {
  const auto head = data.read<CrashRegisters>();
  // A frame of another size has an unknown layout, so the registers stay unset instead of being
  // misread.
  if (head.frame_length != sizeof(_ksq_thread_context)) return;
  // The register frame is shorter if the log was truncated.
  const auto frame = data.read_bytes(std::min(data.remaining(), sizeof(_ksq_thread_context)));
  // emplace() value-initialises the frame first, so registers that a truncated log lacks read as
  // zero.
  std::memcpy(&log.registers.emplace(), frame.data(), frame.size());
}

void read_call_stack(CrashLog& log, Reader data) {
  const auto head = data.read<CrashCallStack>();
  log.calls = {.thread = head.thread == CrashCallStack::kNoThread ? std::nullopt : std::optional(head.thread),
               .in_handler = head.flags == CrashCallStack::kHandlerCrashFlags,
               .addresses = read_addresses(data)};
  while (!log.calls->addresses.empty() && log.calls->addresses.back() == 0) log.calls->addresses.pop_back();
}

void read_threads(CrashLog& log, Reader data) {
  while (data.remaining() >= sizeof(CrashLogThread)) {
    CrashLog::Thread thread{data.read<CrashLogThread>(), {}};
    // The count comes from the log and may be wrong; read_addresses also stops at the end of the
    // data. The next thread's record starts directly after these addresses.
    thread.calls = read_addresses(data, thread.call_count);
    log.threads.push_back(std::move(thread));
  }
}

void read_mailbox_section(CrashLog& log, Reader data) {
  const auto status = data.read<CrashMailbox>();
  log.routes.push_back({status, read_records<MessageLogEntry>(data)});
}

void read_memory_map(CrashLog& log, Reader data) { log.memory_map = read_records<CrashMapping>(data); }
void read_power_counters(CrashLog& log, Reader data) { log.power = data.read<CrashPowerCounters>(); }

// The smallest size is what a reader takes unconditionally, and read_section checks it before the
// call. It is 0 for readers that only loop over whole records. A new reader with a fixed head
// needs the size of that head here.
constexpr struct {
  u32 tag;
  std::size_t smallest;
  void (*read)(CrashLog&, Reader);
} kSectionReaders[] = {
    {kCrashMessage, sizeof(u32), read_message_section},
    {kCrashVersion, 16, read_version},
    {kCrashTime, sizeof(u64), read_time},
    {kCrashRegisters, sizeof(CrashRegisters), read_registers},
    {kCrashCallStack, sizeof(CrashCallStack), read_call_stack},
    {kCrashThreads, 0, read_threads},
    {kCrashMailbox, sizeof(CrashMailbox), read_mailbox_section},
    {kCrashMemoryMap, 0, read_memory_map},
    {kCrashPowerCounters, sizeof(CrashPowerCounters), read_power_counters},
};

// A section with an unknown tag is kept unparsed, with its tag and flags, so that the caller can
// still show or decode it.
void read_section(CrashLog& log, const CrashLogSection& head, std::span<const std::byte> data) {
  const auto* known =
      std::ranges::find(kSectionReaders, head.tag, [](const auto& section) { return section.tag; });
  if (known == std::end(kSectionReaders))
    log.other_sections.push_back({head.tag, head.flags, {data.begin(), data.end()}});
  else if (data.size() < known->smallest)
    log.damage.push_back("section " + unpack_characters(head.tag, 4) + " is too short");
  else
    known->read(log, Reader(data));
}

void read_sections(CrashLog& log, Reader& reader) {
  while (reader.remaining() >= sizeof(CrashLogSection)) {
    const auto head = reader.read<CrashLogSection>();
    // The length includes the 16 bytes of the head, so a smaller value is as wrong as one beyond
    // the data. A length of 0 would otherwise wrap around in the subtraction.
    if (head.length < sizeof head || head.length - sizeof head > reader.remaining()) {
      log.damage.push_back("section " + unpack_characters(head.tag, 4) + " passes the end");
      // The start of the next section is unknown now, so this section gets all remaining bytes and
      // the loop ends.
      read_section(log, head, reader.read_bytes(reader.remaining()));
      return;
    }
    read_section(log, head, reader.read_bytes(head.length - sizeof head));
  }
}

// Returns the offset at which the sections end. The log ends with a copy of its header.
std::size_t end_of_sections(CrashLog& log, const CrashLogHeader& header, std::span<const std::byte> memory) {
  if (header.length < sizeof header || header.length > memory.size()) {
    log.damage.push_back(print("the log says that it has %u bytes", header.length));
    return memory.size();
  }
  // An unfinished log has no trailer to compare or to cut off.
  if (header.progress) {
    log.damage.push_back("the log was not finished");
    return header.length;
  }
  // The trailer is as long as the header, 32 bytes. A log of 64 bytes therefore has its trailer at
  // 32 and no sections.
  const std::size_t end = header.length - sizeof header;
  if (end < sizeof header ||
      !std::ranges::equal(memory.first(sizeof header), memory.subspan(end, sizeof header)))
    log.damage.push_back("header and trailer differ");
  // Keeps the result from falling below the header's size, which the caller subtracts. A length of
  // 40 gives an end of 8, which becomes 32 and leaves an empty range of sections.
  return std::max(end, sizeof header);
}
}  // namespace

// Returns the first match if several threads share the name. The pointer refers to an element of
// `threads` and becomes invalid when that vector reallocates or the log is destroyed.
const CrashLog::Thread* CrashLog::thread(std::string_view name) const {
  const auto found =
      std::ranges::find_if(threads, [&](const Thread& thread) { return text_of(thread.name) == name; });
  return found == threads.end() ? nullptr : &*found;
}

std::optional<CrashLog> read_crash_log(std::span<const std::byte> memory) {
  const auto header = Reader(memory).read<CrashLogHeader>();
  if (header.magic != CrashLogHeader::kMagic) return std::nullopt;
  CrashLog log{.kind = {header.kind}, .nested_type = header.nested_type, .nested_pc = header.nested_pc};
  // An unknown version is only noted, since much of the log may still be readable.
  if (header.version != CrashLogHeader::kVersion)
    log.damage.push_back(print("unknown version %#x", header.version));
  const std::size_t end = end_of_sections(log, header, memory);
  Reader sections(memory.subspan(sizeof header, end - sizeof header));
  read_sections(log, sections);
  return log;
}

}  // namespace host
