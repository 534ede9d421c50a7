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

// Compresses data in the DEFLATE format. To keep this simple, only runs of equal bytes become shorter.
std::vector<u8> deflate(std::span<const u8> data) {
  std::vector<u8> result;
  u32 size = 0;  // size of the result in bits
  const auto put = [&](u32 code, u32 bits) {
    while (bits-- > 0) {
      if (size % 8 == 0) result.push_back(0);
      result.back() = static_cast<u8>(result.back() | (code >> bits & 1) << size % 8);
      ++size;
    }
  };
  // Appends a code that repeats the previous byte.
  const auto repeat = [&](u32 code, u32 bits) { put(code << 5, bits + 5); };
  const auto put_byte = [&](u8 value) {
    if (value < 144)
      put(0x30 + value, 8);
    else
      put(0x100 + value, 9);
  };
  put(0b110, 3);  // the data form a single block, which uses the fixed codes of DEFLATE
  while (!data.empty()) {
    const u8 value = data[0];
    put_byte(value);
    const auto other = std::ranges::find_if(data, [=](u8 each) { return each != value; });
    auto run = other - data.begin() - 1;
    data = data.subspan(static_cast<std::size_t>(run) + 1);
    for (; run >= 258; run -= 258) repeat(0xC5, 8);
    for (; run >= 3; run -= 3) repeat(1, 7);
    for (; run > 0; --run) put_byte(value);
  }
  put(0, 7);
  return result;
}
}  // namespace

std::vector<u8> SubpixelData::contents() const {
  std::vector<u8> bytes;
  for (const u16 each : brightness) append_big_endian(bytes, each);
  bytes.insert(bytes.end(), greys.begin(), greys.end());
  for (u32 table = 0; table < SpucData::tables(version); ++table)
    for (u32 i = 0; i < 3 * kLevelCount * kLevelCount; ++i)
      append_big_endian(
          bytes, value(table, i / kLevelCount / kLevelCount, i / kLevelCount % kLevelCount, i % kLevelCount));
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 y = 0; y <= height / SpucHeader::kSampleDistance; ++y)
      for (u32 x = 0; x <= width / SpucHeader::kSampleDistance; ++x) {
        const s32 value = sample(colour, x, y);
        bytes.push_back(static_cast<u8>(std::abs(value) | (value < 0 ? 0x80 : 0)));
      }
  return bytes;
}

std::vector<u8> SubpixelData::pack() const {
  const std::vector<u8> data = deflate(contents());
  std::vector<u8> bytes;
  append(bytes, version, SpucHeader::kKey);
  bytes.resize(SpucHeader::kIdOffset);
  bytes.insert(bytes.end(), panel_id.begin(), panel_id.end());
  bytes.resize(SpucHeader::kNumericFieldsOffset);
  if (version == 4)
    append(bytes, u16{SpucHeader::kSampleDistance}, u16{SpucHeader::kSampleDistance}, width, height);
  if (version >= 3) append(bytes, lowest, highest);
  append(bytes, static_cast<u32>(data.size()));
  bytes.insert(bytes.end(), data.begin(), data.end());
  if (const u32 total = SpucHeader::total(version)) bytes.resize(total - SpucHeader::kDigestSize);
  const Md5Digest digest = md5({bytes});
  bytes.insert(bytes.end(), digest.begin(), digest.end());
  return bytes;
}

std::vector<spuc_protocol::Chunk> split_into_chunks(std::span<const u8> data) {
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
