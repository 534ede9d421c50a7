#include "host/hub/packed_log.h"

#include <algorithm>
#include <bit>

#include "common/bytes.h"
#include "common/reader.h"
#include "host/text.h"

namespace host {
namespace {
constexpr u32 kEndpoint = 8;
constexpr std::string_view kFloatConversions = "feg";

struct LogArgument {
  LogItem kind;
  u8 size;
  u64 number;
  std::string text;
};

std::vector<LogArgument> read_arguments(std::span<const std::byte> bytes) {
  Reader reader(bytes);
  reader.read<u8>();  // whether the record contains strings, which is not needed here
  struct StringLocation {
    u16 offset, size;
  };
  std::vector<LogArgument> arguments(reader.read<u8>());
  std::vector<StringLocation> places;
  for (LogArgument& argument : arguments) {
    argument.kind = reader.read<LogItem>();
    argument.size = reader.read<u8>();
    const auto value = reader.read_bytes(argument.size);
    if (argument.kind == kLogString)
      places.push_back(Reader(value).read<StringLocation>());
    else if (argument.kind == kLogBytes)
      for (const std::byte byte : value) argument.text += print("%02x", static_cast<u32>(byte));
    else
      std::ranges::copy(value.first(std::min(value.size(), sizeof(u64))),
                        writable_bytes_of(argument.number).begin());
  }
  const auto strings = reader.read_bytes(reader.remaining());
  auto place = places.begin();
  for (LogArgument& argument : arguments) {
    if (argument.kind != kLogString) continue;
    const auto [offset, size] = *place++;
    if (offset + size > strings.size())
      throw std::runtime_error(print("a log record has %zu bytes of text, but a string in it ends at byte %u",
                                     strings.size(), offset + size));
    argument.text.assign(reinterpret_cast<const char*>(strings.data()) + offset, size);
  }
  return arguments;
}

// Formats a value according to a printf directive.
std::string format_argument(std::string directive, const LogArgument& argument) {
  const char conversion = directive.back();
  if (argument.kind != kLogScalar) return argument.text;
  directive.pop_back();
  std::erase_if(directive,
                [](char c) { return std::string_view("hlzjt").find(c) != std::string_view::npos; });
  const bool is_signed = conversion == 'd' || conversion == 'i';
  const bool has_fraction = kFloatConversions.find(conversion) != std::string_view::npos;
  if (conversion == 'c' || conversion == 's') return print("%#lx", argument.number);
  if (conversion == 'p')
    directive += "#lx";
  else
    directive += (has_fraction ? "" : "l") + std::string{conversion};
  const std::string format = directive;
  char text[64];
  const u64 value = is_signed && argument.size == sizeof(s32)
                        ? static_cast<u64>(static_cast<s32>(argument.number))
                        : argument.number;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  if (has_fraction)
    std::snprintf(text, sizeof text, format.c_str(), std::bit_cast<double>(argument.number));
  else
    std::snprintf(text, sizeof text, format.c_str(), value);
#pragma GCC diagnostic pop
  return text;
}
}  // namespace

std::string format_record(const std::string& format, std::span<const std::byte> bytes) {
  const auto arguments = read_arguments(bytes);
  auto argument = arguments.begin();
  std::string text;
  for (std::size_t at = 0; at < format.size(); ++at) {
    if (format[at] != '%') {
      text += format[at];
      continue;
    }
    const std::size_t end = format.find_first_of("diuxXpsc%feg", at + 1);
    if (end == std::string::npos)
      throw std::runtime_error("the log format has an unknown conversion: " + format);
    if (format[end] == '%')
      text += '%';
    else if (argument == arguments.end())
      throw std::runtime_error("a log record has too few arguments for its format: " + format);
    else
      text += format_argument(format.substr(at, end + 1 - at), *argument++);
    at = end;
  }
  return text;
}

PackedLog::PackedLog(Session& session) : session_(session), endpoint_(session.mailbox[kEndpoint]) {
  endpoint_.on_message([this](u64 word) { receive(word); });
  session.protocols[kEndpoint] = {"oslog", [](bool from_host, u64 message) -> std::string {
                                    const PackedLogWord word{message};
                                    if (word.request == kLogWritten)
                                      return print("written up to %#lx", +word.index);
                                    if (word.request == kLogRead)
                                      return print("read up to %#lx", +word.index);
                                    if (word.request == kLogRequestAll) return "tell me all";
                                    return from_host ? "here is the ring" : "wants a ring";
                                  }};
}

void PackedLog::receive(u64 message) {
  const PackedLogWord word{message};
  if (word.request == kLogWritten) return read(word);
  const auto answer = session_.memory.allocate_on_request(message, memory_);
  if (!answer) throw std::runtime_error(print("the log requests memory of an invalid size: %#lx", message));
  unread_.reset();
  endpoint_.send(*answer);
}

bool PackedLog::has_line(std::string_view text) const {
  return std::ranges::any_of(lines, [&](auto& line) { return line.text.find(text) != std::string::npos; });
}

void PackedLog::request_new_lines() {
  PackedLogWord word;
  word.request = kLogRequestAll;
  endpoint_.send(word.word);
}

void PackedLog::enable_reading(bool on) {
  is_reading_ = on;
  if (on && unread_) read({*unread_});
}

void PackedLog::stop() {
  session_.management.stop(kEndpoint);
  unread_.reset();
}
void PackedLog::start() { session_.management.start(kEndpoint); }

void PackedLog::read(PackedLogWord news) {
  unread_ = news.word;
  if (!is_reading_) return;
  unread_.reset();
  const u64 room = memory_.bytes.size() - sizeof(PackedLogRing);
  ring_ = {memory_.bytes.data() + sizeof(PackedLogRing),
           static_cast<u32>(std::min<u64>(memory_.at<PackedLogRing>().capacity, room))};
  if (news.index >= ring_.capacity || news.read_index >= ring_.capacity)
    throw std::runtime_error(print("the log's indices %u and %u are outside of its ring of %u bytes",
                                   (u32)news.read_index, (u32)news.index, ring_.capacity));
  for (u32 at = static_cast<u32>(news.read_index); at != news.index;) at = read_batch(at);
  news.request = kLogRead;
  endpoint_.send(news.word);
}

u32 PackedLog::read_batch(u32 index) {
  const auto batch = ring_.read_as<PackedLogBatch>(index);
  index = ring_.advance(index, sizeof batch);
  for (u32 left = batch.entries; left-- > 0;) {
    const auto entry = ring_.read_as<PackedLogEntry>(index, PackedLogEntry::kSize);
    std::vector<std::byte> record(entry.size);
    ring_.read(ring_.advance(index, PackedLogEntry::kSize), record);
    handle_record(batch.type, entry, record);
    index = ring_.advance(index, PackedLogEntry::kSize + static_cast<u32>(record.size()));
  }
  return index;
}

void PackedLog::handle_record(u8 type, const PackedLogEntry& entry, std::span<const std::byte> record) {
  if (type == kTraceRecords) {
    trace.emplace_back(record.begin(), record.end());
    return;
  }
  const auto texts = session_.image.segment("__OS_LOG").content;
  Reader reader(record);
  const u32 offset = reader.read<u32>();
  if (offset >= texts.size())
    throw std::runtime_error(
        print("a log record refers to a format at offset %#x, but the image has only %#zx bytes of them",
              offset, texts.size()));
  lines.push_back({entry.time, static_cast<u8>(entry.level),
                   format_record(text_of(texts.subspan(offset)), reader.read_bytes(reader.remaining()))});
}

}  // namespace host
