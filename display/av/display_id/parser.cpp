/*
 * Reads a DisplayID as a chain of sections and cuts each one into blocks, which go to parse_block.
 * The base section comes first and tells how many extensions follow, and offset_ moves on by one
 * section after a successful read. Lengths taken from the data are limited to the space that holds
 * them. The delegate decides whether a section counts as valid, whether it is read again and which
 * blocks are parsed.
 */
#include "display/av/display_id/parser.h"

#include <algorithm>
#include <numeric>

#include "display/av/display_id/display_id.h"

namespace DisplayID {

// The result makes all bytes including the checksum add up to 0 modulo 256: if header and blocks
// sum to 0x1F5, it is 0x0B.
u8 Section::expected_checksum() const {
  return static_cast<u8>(-std::accumulate(bytes.begin(), bytes.begin() + kHeaderSize + length(), 0));
}

IoStatus Parser::readDisplayID() {
  Section base;
  IoStatus status = read_section(base);
  if (status == IoStatus::ok) status = parse(base);
  // Only the base section's count matters. An extension rejected for its checksum has already
  // moved offset_ on, so the next pass starts behind it; other errors end the loop.
  for (u32 i = 0; status == IoStatus::ok && i < base.extension_count(); ++i) {
    Section extension;
    status = read_section(extension);
    if (status == kInvalidDisplayId)
      status = IoStatus::ok;  // the other extensions may be valid
    else if (status == IoStatus::ok)
      status = parse(extension);
  }
  return status;
}

IoStatus Parser::read_section(Section& section) {
  const u32 start = offset_;
  // The count starts at 1, so it includes the attempt that has just failed. Errors from the source
  // itself are returned at once and not retried here.
  for (u32 errors = 1;; ++errors) {
    if (const IoStatus status = try_to_read_section(section); status != IoStatus::ok) return status;
    const u8 expected = section.expected_checksum();
    if (delegate_.parserDidReadSection(section, expected, section.checksum() == expected))
      return IoStatus::ok;
    if (!delegate_.parserShouldRereadSection(start, errors, source_.isDirect())) return kInvalidDisplayId;
    // The failed attempt has moved offset_ behind the section, so it must go back before the next
    // read.
    offset_ = start;
  }
}

IoStatus Parser::try_to_read_section(Section& section) {
  constexpr std::array<u8, Section::kHeaderSize> kEdid = {0, 0xFF, 0xFF, 0xFF};
  section = {};
  const std::span bytes(section.bytes);
  const auto header = bytes.first<Section::kHeaderSize>();
  IoStatus status = source_.read(offset_, header);
  if (status != IoStatus::ok) return status;
  // No section has version 0, but an EDID starts with 00 FF FF FF, so these four bytes tell the
  // two apart.
  if (section.version() == 0) return std::ranges::equal(header, kEdid) ? kFoundEdid : kInvalidDisplayId;
  if (section.length() > Section::kMaxSize) {
    // The delegate is told first, while the section still holds the length that was read.
    delegate_.parserWillFixSectionLength(section, Section::kMaxSize);
    section.bytes[1] = Section::kMaxSize;
  }
  // One more byte for the checksum. With the largest length of 251 this is 252, which exactly
  // fills the array behind the header.
  const u32 rest = section.length() + 1;
  status = source_.read(offset_ + Section::kHeaderSize, bytes.subspan(Section::kHeaderSize, rest));
  if (status == IoStatus::ok) offset_ += Section::kHeaderSize + rest;
  return status;
}

IoStatus Parser::parse(const Section& section) {
  constexpr u32 kBlockHeader = 3;
  auto left = std::span(section.bytes).subspan(Section::kHeaderSize, section.length());
  IoStatus status = IoStatus::ok;
  while (left.size() >= kBlockHeader) {
    // Three zero bytes are padding and end the list; otherwise they would pass as an empty block
    // with tag 0.
    if (!left[0] && !left[1] && !left[2]) break;
    const u32 room = static_cast<u32>(left.size()) - kBlockHeader;
    // A block can't reach beyond its section: with 10 bytes left and a stated length of 9, room is
    // 7 and the block gets all 10 bytes.
    const u32 length = std::min<u32>(left[2], room);
    const Block block{left.first(kBlockHeader + length)};
    if (left[2] > room) delegate_.parserWillFixBlockLength(section, block, room);
    // An error in one block does not stop the loop; the status is returned after the last block.
    if (delegate_.parserDidReadBlock(section, block)) parse_block(section, block, delegate_, status);
    left = left.subspan(kBlockHeader + length);
  }
  return status;
}

const char* block_name(u8 tag) {
  constexpr struct {
    u8 tag;
    const char* name;
  } kNames[] = {{0, "Product Identification"},
                {32, "Product Identification"},
                {1, "Display Parameters"},
                {33, "Display Parameters"},
                {2, "Color Characteristics"},
                {3, "Type I Timing - Detailed"},
                {4, "Type II Timing - Detailed"},
                {5, "Type III Timing - Short"},
                {6, "Type IV Timing - DMT ID Code"},
                {7, "VESA Timing Standard"},
                {8, "CEA Timing Standard"},
                {9, "Video Timing Range Limits"},
                {10, "Product Serial Number"},
                {11, "General Purpose ASCII String"},
                {12, "Display Device Data"},
                {13, "Interface Power Sequencing"},
                {14, "Transfer Characteristics"},
                {15, "Display Interface"},
                {16, "Stereo Display Interface"},
                {39, "Stereo Display Interface"},
                {17, "Type V Timing - Short Descriptor"},
                {18, "Tiled Display Topology Block"},
                {19, "Type VI Timing - Detailed"},
                {34, "Type VII Timing - Detailed Timing"},
                {35, "Type VIII Timing - Enumerated Timing Code"},
                {36, "Type IX Timing - Formula-based Timing"},
                {37, "Dynamic Video Timing Range Limits"},
                {38, "Display Interface Features"},
                {40, "Tiled Display Topology"},
                {41, "ContainerID"},
                {126, "Vendor-specific"},
                {127, "V1 Vendor-specific"},
                {129, "CTA DisplayID"}};
  // The table is local, but the names are string literals, so the returned pointer stays valid.
  const auto* const found = std::ranges::find(kNames, tag, [](const auto& row) { return row.tag; });
  return found == std::end(kNames) ? "Unknown" : found->name;
}

}  // namespace DisplayID
