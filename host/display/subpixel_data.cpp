#include "host/display/subpixel_data.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/md5.h"

namespace host {
namespace {
template <typename... Values>
void append(std::vector<u8>& bytes, Values... values) {
  (bytes.insert(bytes.end(), reinterpret_cast<const u8*>(&values), reinterpret_cast<const u8*>(&values + 1)),
   ...);
}
void append_big_endian(std::vector<u8>& bytes, u16 value) { append(bytes, __builtin_bswap16(value)); }

// As it is, which the format allows.
std::vector<u8> deflate(std::span<const u8> data) {
  constexpr std::size_t kLongest = 0xFFFF;
  std::vector<u8> result;
  while (!data.empty()) {
    const auto block = data.first(std::min(data.size(), kLongest));
    data = data.subspan(block.size());
    const u16 size = static_cast<u16>(block.size());
    append(result, static_cast<u8>(data.empty()), size, static_cast<u16>(~size));
    result.insert(result.end(), block.begin(), block.end());
  }
  return result;
}
}  // namespace

std::vector<u8> SubpixelData::contents() const {
  std::vector<u8> bytes;
  for (const u16 each : brightness) append_big_endian(bytes, each);
  bytes.insert(bytes.end(), greys.begin(), greys.end());
  for (u32 table = 0; table < SpucData::tables(version); ++table)
    for (u32 i = 0; i < 3 * kPoints * kPoints; ++i)
      append_big_endian(bytes, value(table, i / kPoints / kPoints, i / kPoints % kPoints, i % kPoints));
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 y = 0; y <= height / SpucHeader::kStep; ++y)
      for (u32 x = 0; x <= width / SpucHeader::kStep; ++x) {
        const s32 figure = sample(colour, x, y);
        bytes.push_back(static_cast<u8>(std::abs(figure) | (figure < 0 ? 0x80 : 0)));
      }
  return bytes;
}

std::vector<u8> SubpixelData::pack() const {
  const std::vector<u8> data = deflate(contents());
  std::vector<u8> bytes;
  append(bytes, version, SpucHeader::kKey);
  bytes.resize(SpucHeader::kIdPlace);
  bytes.insert(bytes.end(), panel_id.begin(), panel_id.end());
  bytes.resize(SpucHeader::kFiguresPlace);
  if (version == 4) append(bytes, u16{SpucHeader::kStep}, u16{SpucHeader::kStep}, width, height);
  if (version >= 3) append(bytes, lowest, highest);
  append(bytes, static_cast<u32>(data.size()));
  bytes.insert(bytes.end(), data.begin(), data.end());
  if (const u32 total = SpucHeader::total(version)) bytes.resize(total - SpucHeader::kDigestSize);
  const Md5Digest digest = md5({bytes});
  bytes.insert(bytes.end(), digest.begin(), digest.end());
  return bytes;
}

std::vector<spuc_protocol::Chunk> chunks_of(std::span<const u8> data) {
  std::vector<spuc_protocol::Chunk> chunks;
  const u32 words = static_cast<u32>((data.size() + 3) / 4);
  while (!data.empty()) {
    const auto part = data.first(std::min<std::size_t>(data.size(), spuc_protocol::kChunkSize));
    data = data.subspan(part.size());
    std::memcpy(chunks.emplace_back(spuc_protocol::Chunk{.total = words}).words.data(), part.data(),
                part.size());
  }
  return chunks;
}

}  // namespace host
