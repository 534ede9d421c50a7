#include "host/ioreport.h"

#include "common/reader.h"
#include "host/text.h"

namespace host {
namespace {
ReportChannel::Element read_element(u32 kind, Reader& reader) {
  switch (kind) {
    case kIoReportState: {
      const auto state = reader.read<IoReportState>();
      return {unpack_characters(state.name), state.first, state.second};
    }
    case kIoReportArray: {
      const auto element = reader.read<IoReportElement>();
      return {unpack_characters(element.name), element.value};
    }
    default: return {"", reader.read<u64>()};
  }
}

// Returns nothing if the values extend beyond the buffer, as they do when the element count is damaged.
std::optional<ReportChannel> read_channel(Reader& reader) {
  const auto head = reader.read<IoReportChannel>();
  const u64 size = ioreport_values_size(head.kind, head.count);
  if (reader.failed() || size == 0 || size > reader.remaining()) return std::nullopt;
  ReportChannel channel{.id = unpack_characters(head.id),
                        .name = text_of(head.name),
                        .group = text_of(head.group),
                        .kind = static_cast<IoReportKind>(head.kind),
                        .category = head.category,
                        .unit = head.unit,
                        .has_new_names = (head.flags & IoReportChannel::kNamesChangedFlag) != 0};
  Reader values(reader.read_bytes(size));
  while (values.remaining()) channel.elements.push_back(read_element(head.kind, values));
  return channel;
}

std::string format_quantity(u64 value, u64 unit) {
  switch (unit) {
    case kUnitMicroseconds: return seconds(value * 1'000) + " s";
    case kUnitBytes: return std::to_string(value) + " bytes";
    default: return std::to_string(value);
  }
}
}  // namespace

std::vector<ReportChannel> read_report(std::span<const std::byte> memory) {
  Reader reader(memory);
  const auto header = reader.read<IoReportHeader>();
  std::vector<ReportChannel> channels;
  if (header.magic != IoReportHeader::kMagic) return channels;
  while (channels.size() < header.channel_count) {
    auto channel = read_channel(reader);
    if (!channel) break;
    channels.push_back(std::move(*channel));
  }
  return channels;
}

std::string to_text(std::span<const ReportChannel> channels) {
  TableRows rows;
  for (const auto& channel : channels) {
    const std::string title = channel.group + ": " + channel.name;
    if (channel.kind == kIoReportSimple) {
      rows.push_back({title, "", format_quantity(channel.elements[0].value, channel.unit)});
      continue;
    }
    rows.push_back({title});
    for (const auto& [name, value, second] : channel.elements) {
      if (name.empty() && !value && !second) continue;  // no thread has the number of this element
      rows.push_back({"", name, format_quantity(value, channel.unit)});
      if (channel.kind == kIoReportState) rows.back().push_back(std::to_string(second) + " times");
    }
  }
  return table(rows);
}

IoReports::IoReports(Endpoint& endpoint, SharedMemory& memory) : endpoint_(endpoint), memory_(memory) {
  endpoint_.on_message([this](u64 word) { receive(word); });
}

void IoReports::receive(u64 word) {
  switch (word) {
    case kIoReportFormattedMessage: return;
    case kIoReportRefreshedMessage: ++refreshes_; return;
    case kIoReportChannelAddedMessage:
      if (acknowledges) endpoint_.send(word);
      return;
    default:
      if (const auto answer = memory_.allocate_on_request(word, buffer_)) endpoint_.send(*answer);
  }
}

void IoReports::refresh() {
  IoReportRequest request;
  request.command = kIoReportRefresh;
  endpoint_.send(request.word);
}

std::vector<ReportChannel> IoReports::channels() const { return read_report(buffer_.bytes); }

std::optional<ReportChannel> IoReports::channel(std::string_view id) const {
  for (auto& channel : channels())
    if (channel.id == id) return channel;
  return std::nullopt;
}

}  // namespace host
