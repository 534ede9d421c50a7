// Receives compensation maps from the host or its boot loader.
#include <cstring>

#include "display/burnin/block.h"
#include "display/burnin/trace_ring.h"
#include "display/library/log.h"

namespace GXV {
namespace {
using Header = bic_protocol::CompensationHeader;

bool is_supported(const Header& header, const BicParams& params) {
  const auto all_are = [](const std::array<u8, 3>& values, u32 lowest, u32 highest) {
    return std::ranges::all_of(values, [=](u32 value) { return value >= lowest && value <= highest; });
  };
  return header.version >= 1 && header.version <= Header::kVersion &&
         all_are(header.fraction_bits, params.extra_fraction_bits, params.extra_fraction_bits) &&
         all_are(header.sample_bits, params.sample_bits, params.sample_bits) && all_are(header.one, 1, 1) &&
         all_are(header.zero0, 0, 3) && all_are(header.zero1, 0, 3) && all_are(header.x_exponent, 0, 2) &&
         all_are(header.y_exponent, 0, 2) && header.panel_id_length % 4 == 0 &&
         header.panel_id_length <= bic_protocol::kMaxPanelIdLength;
}

bool matches_table_sizes(const Header& header, const BicData& tables) {
  for (u32 i = 0; i < 3; ++i) {
    const BicData::Channel& channel = tables.channels[i];
    const u32 size = header.data_size[i];
    if (header.entries_size[i] != channel.entries.size() || !size || size % 4 || size > channel.data.size())
      return false;
  }
  return true;
}

u64 payload_size(const Header& header) {  // size of the data after the header
  u64 size = header.panel_id_length;
  for (u32 i = 0; i < 3; ++i) size += u64{header.entries_size[i]} + header.data_size[i];
  return size;
}

// Returns whether an entry refers to a position outside the data. The hardware would read there.
bool has_entry_outside_data(const BicData::Channel& channel, u32 data_size) {
  for (const u32 word : channel.entries.as<const u32>())
    if (BicMapEntry{word}.offset >= data_size) return true;
  return false;
}

GXVStatus reject_header() {
  log_error("GXV %s: invalid BIC header\n", "bic_header_verify");
  return GXV_INVALID;
}
GXVStatus reject_panel_id() {
  log_error("GXV %s: bad panel ID\n", "bic_header_verify");
  return reject_header();
}
}  // namespace

GXVStatus BicTransfers::set_bic_data(const Chunk& record, BlockParameters parameters) {
  if (!can_access_hw()) return GXV_UNSUPPORTED;
  const u32 chunk = static_cast<u32>(parameters[0]);
  const GXVStatus status = validate_xfer({.kind = BicTransferKind::upload,
                                          .chunk = chunk,
                                          .total = record.total,
                                          .is_possible = block_.state_ == UPBlock_BICS_v4::kRunning})
                               .status;
  if (status != GXV_OK) return status;
  if (chunk == 0 && record.total == 0) {
    end_transfer();
    return GXV_OK;
  }
  const bool is_last = sequence_.is_last(chunk);
  const auto words =
      std::span(record.words).first(std::min(Chunk::kWordCount, sequence_.total - chunk * Chunk::kWordCount));
  GXVStatus result = GXV_OK;
  if (chunk == 0) {
    result = new_bic_xfer_init();
    if (result == GXV_OK) result = bic_header_verify(words, record.total);
  }
  if (result == GXV_OK) result = receive(words, is_last);
  if (result != GXV_OK || is_last) end_transfer();
  return result;
}

GXVStatus BicTransfers::new_bic_xfer_init() {
  bic_trace(BicTrace::kUpload, block_.state_);
  new_ = block_.pool_.allocate();
  if (!new_) {
    log_error("GXV BICS %s: bic alloc fail\n", __func__);
    return GXV_NO_MEMORY;
  }
  header_ = std::make_unique<Header>();
  return GXV_OK;
}

// Checks the header. It determines the positions of all following data, so it must match the sizes of the firmware's
// own tables.
GXVStatus BicTransfers::bic_header_verify(std::span<const u32> words, u32 total) {
  Header& header = *header_;
  const bool has_magic = words[0] == bic_protocol::kMagic;
  if (has_magic) words = words.subspan(1);
  const u32 size = words.empty() ? 0 : Header::size(words[0]);
  if (words.size_bytes() >= size) std::memcpy(&header, words.data(), size);
  if (!is_supported(header, *block_.params_) || !matches_table_sizes(header, *new_) ||
      payload_size(header) + size + (has_magic ? 8 : 0) != u64{total} * 4)
    return reject_header();
  expected_id_ = serial_number();
  // `receive` compares the panel's identifier from the host with the expected one after each chunk, but a long
  // identifier is complete only after the second chunk. So the buffer initially contains the expected identifier, which
  // the host's data overwrites.
  panel_id_ = panel_id();
  if (header.panel_id_length != 4 * panel_id_.size()) return reject_panel_id();
  build_stream(*new_, size, has_magic);
  return GXV_OK;
}

GXVStatus BicTransfers::receive(std::span<const u32> words, bool is_last) {
  const bool is_whole = stream_->write(words);
  const bool is_for_panel =  // compares the identifiers without their padding, which may differ
      std::memcmp(panel_id_.data(), expected_id_.data(), expected_id_.size()) == 0;
  if (!is_for_panel) return reject_panel_id();
  if (!is_whole) return GXV_OUT_OF_RANGE;
  return is_last ? install_compensation() : GXV_OK;
}

// Uses the compensation maps that the boot loader has left in memory. `image` contains the number of words, followed by
// the compensation in the format of protocol.h.
void BicTransfers::deploy_bic(std::span<const u32> image) {
  constexpr u32 kShortest = 0x68;
  if (!block_.processor_ || sequence_.is_active() || block_.state_ == UPBlock_BICS_v4::kHistoryImport ||
      block_.state_ > UPBlock_BICS_v4::kRunning)
    return;
  const u32 count = image.empty() ? 0 : image[0];
  if (count < kShortest || count >= image.size()) {
    log_error("%s: Invalid dBIC\n", __func__);
    return;
  }
  const auto stream = image.subspan(1, count);
  if (stream[0] != bic_protocol::kMagic) return;
  u32 sum = 0;
  for (const u32 word : stream.first(count - 1)) sum = bic_protocol::checksum(sum, word);
  if (sum != stream.back()) {
    log_error("CRC mismatch for dBIC");
    return;
  }
  sequence_.kind = BicTransferKind::upload;
  if (new_bic_xfer_init() == GXV_OK && bic_header_verify(stream, count) == GXV_OK) {
    const GXVStatus status = receive(stream, true);
    log_error("%s: ads=%d", __func__, status == GXV_OK);
  }
  end_transfer();
}

GXVStatus BicTransfers::install_compensation() {
  const Header& header = *header_;
  const std::array<double, 3> ageing =
      header.version == 1 ? std::array{header.common_ageing, header.common_ageing, header.common_ageing}
                          : header.ageing;
  if (!are_valid_bic_gains(ageing)) return GXV_INVALID;
  for (u32 i = 0; i < 3; ++i)
    if (has_entry_outside_data(new_->channels[i], header.data_size[i])) return GXV_INVALID;
  std::array<BicSubsampling, 3> scales;
  for (u32 i = 0; i < 3; ++i) {
    BicData::Channel& channel = new_->channels[i];
    channel.data_size = header.data_size[i];
    scales[i] = BicSubsampling::from_exponents(header.x_exponent[i], header.y_exponent[i]);
  }
  block_.ageing_ = ageing;
  new_->set_scales(scales);
  new_->clean_cache();
  block_.replace_tables(std::exchange(new_, nullptr));
  return GXV_OK;
}

}  // namespace GXV
