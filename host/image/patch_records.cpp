#include "host/image/patch_records.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string>

#include "common/reader.h"

namespace host {
namespace {
std::string quote_tag(u32 tag) {
  return {'\'', char(tag >> 24), char(tag >> 16), char(tag >> 8), char(tag), '\''};
}
}  // namespace

PatchRecords::PatchRecords(std::span<std::byte> section) {
  Reader reader(section);
  while (reader.remaining()) {
    const auto tag = reader.read<u32>();
    const auto length = reader.read<u32>();
    const auto start = section.size() - reader.remaining();
    reader.read_bytes(length);
    if (reader.failed())
      throw std::runtime_error("patch record " + quote_tag(tag) + " passes the end of its section");
    records_.push_back({tag, section.subspan(start, length)});
  }
}

const PatchRecords::Record* PatchRecords::find(u32 tag) const {
  const auto found = std::ranges::find(records_, tag, &Record::tag);
  return found == records_.end() ? nullptr : &*found;
}

std::span<std::byte> PatchRecords::value(u32 tag) const {
  const auto* record = find(tag);
  if (!record) throw std::runtime_error("the image has no patch record " + quote_tag(tag));
  return record->value;
}

u64 PatchRecords::number(u32 tag) const {
  const auto bytes = value(tag);
  u64 number = 0;
  if (bytes.size() > sizeof number)
    throw std::runtime_error("patch record " + quote_tag(tag) + " has " + std::to_string(bytes.size()) +
                             " bytes, so it is not a number");
  std::memcpy(&number, bytes.data(), bytes.size());
  return number;
}

std::string_view PatchRecords::text(u32 tag) const {
  const auto bytes = value(tag);
  const std::string_view all(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return all.substr(0, all.find('\0'));
}

void PatchRecords::set(u32 tag, u64 number) {
  const auto bytes = value(tag);
  if (bytes.size() < sizeof number && number >> 8 * bytes.size())
    throw std::runtime_error(std::to_string(number) + " is too large for patch record " + quote_tag(tag) +
                             ", which has " + std::to_string(bytes.size()) + " bytes");
  set(tag, std::string_view(reinterpret_cast<const char*>(&number), std::min(bytes.size(), sizeof number)));
}

void PatchRecords::set(u32 tag, std::string_view text) {
  const auto bytes = value(tag);
  if (text.size() > bytes.size())
    throw std::runtime_error("a value of " + std::to_string(text.size()) +
                             " bytes is too long for patch record " + quote_tag(tag) + ", which has " +
                             std::to_string(bytes.size()) + " bytes");
  std::ranges::fill(bytes, std::byte{0});
  std::memcpy(bytes.data(), text.data(), text.size());
}

}  // namespace host
