#include "host/hub/motion_log.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

#include "common/reader.h"
#include "host/text.h"
#include "hub/motion/core/log_chunk.h"

namespace host {

std::vector<std::string> MotionLogReader::read(std::span<const HubReport> reports) {
  std::vector<std::string> lines;
  for (const HubReport& report : reports)
    if (std::to_integer<u8>(report.data.at(0)) == MotionLogChunk{}.code)
      std::ranges::move(read_chunk(report.data), std::back_inserter(lines));
  return lines;
}

std::vector<std::string> MotionLogReader::read_chunk(std::span<const std::byte> bytes) {
  const auto chunk = Reader(bytes).read<MotionLogChunk>();
  if (chunk.count > MotionLogChunk::kMaxWords)
    throw std::runtime_error(print("a chunk of the motion log claims %u words, but has only %u",
                                   u32{chunk.count}, u32{MotionLogChunk::kMaxWords}));
  for (u32 i = 0; i < chunk.count; ++i) words_.push_back(chunk.words[i]);
  if (!(chunk.flags & MotionLogChunk::kIsLastChunk)) return {};

  std::vector<std::string> lines;
  std::span<const u32> left = words_;
  while (!left.empty()) {
    const u32 header = left.back(), count = header >> MotionLogChunk::kTextAddressBitCount;
    left = left.first(left.size() - 1);
    if (count > left.size()) break;  // the beginning of this record is lost
    std::string text = line(header & ((1u << MotionLogChunk::kTextAddressBitCount) - 1), left.last(count));
    left = left.first(left.size() - count);
    if (!text.empty()) lines.push_back(std::move(text));
  }
  words_.clear();
  std::ranges::reverse(lines);
  return lines;
}

std::string MotionLogReader::line(u32 text, std::span<const u32> arguments) const {
  if (text >= texts_.size())
    throw std::runtime_error(
        print("the motion log refers to a format at offset %#x, but the image has only %#zx bytes of them",
              text, texts_.size()));
  const std::string format = text_of(texts_.subspan(text));
  const auto next = [&] {
    if (arguments.empty())
      throw std::runtime_error("a record of the motion log has too few arguments for its format: " + format);
    const u32 word = arguments.front();
    arguments = arguments.subspan(1);
    return word;
  };

  std::string line;
  for (std::size_t at = 0; at < format.size();) {
    const std::size_t start = std::min(format.find('%', at), format.size());
    line += format.substr(at, start - at);
    if (start == format.size()) break;
    const std::size_t length = format.find_first_of("lz", start), end = format.find_first_of("diuxfe", start);
    if (end == std::string::npos)
      throw std::runtime_error("a format of the motion log has an unknown conversion: " + format);
    const std::string flags = format.substr(start, std::min(length, end) - start);
    const char kind = format[end];
    const bool is_long = length < end && (format[length] == 'z' || end - length == 2);
    if (kind == 'f' || kind == 'e') {
      line += print((flags + kind).c_str(), static_cast<double>(std::bit_cast<float>(next())));
    } else if (is_long) {
      const u64 low = next();
      line += print((flags + "ll" + kind).c_str(), low | u64{next()} << 32);
    } else {
      line += print((flags + kind).c_str(), next());
    }
    at = end + 1;
  }
  return line;
}

}  // namespace host
