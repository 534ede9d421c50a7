// Compensation maps for the host, and from it.
#include <cmath>
#include <cstring>

#include "display/burnin/block.h"
#include "display/burnin/trace_ring.h"
#include "display/library/log.h"

namespace GXV {
namespace {
constexpr u32 kChunkWords = bic_protocol::Chunk::kWords;

std::span<u32> words_of(IoMemory& memory, u32 size) { return memory.as<u32>().first(size / sizeof(u32)); }

u8 code_of(u32 factor) { return factor == 4 ? 2 : factor == 2 ? 1 : 0; }

// The hardware follows the entries wherever they lead.
bool leads_outside(const BicData::Channel& channel, u32 data_size) {
  for (const u32 word : channel.entries[0].as<const u32>())
    if (BicMapEntry{word}.offset >= data_size) return true;
  return false;
}
}  // namespace

GXVStatus BicTransfers::get_bic_data(Chunk& record, BlockParameters parameters) {
  const u32 chunk = static_cast<u32>(parameters[0]);
  const BicScale scale{static_cast<u16>(parameters[1]), static_cast<u16>(parameters[2])};
  const bool is_running = block_.state_ == UPBlock_BICS_v4::kRunning;
  if (!block_.can_access_hw()) return GXV_UNSUPPORTED;
  if (chunk == 0 && !header_) {
    bic_trace(BicTrace::kReadRequest, block_.state_, scale.word(), static_cast<u32>(parameters[3]));
    if (!is_running) return GXV_BUSY;
    if (!block_.current_ || !block_.current_->is_initialised || !block_.current_->is_native())
      return GXV_UNSUPPORTED;
  }
  const auto [status, retry] = validate_xfer({.kind = BicTransferKind::read,
                                              .chunk = chunk,
                                              .scale = scale,
                                              .id = static_cast<u32>(parameters[3]),
                                              .is_possible = is_running});
  record.retry = retry;
  record.transfer = sequence_.id;
  if (status != GXV_OK || retry) return status;
  if (!header_) {
    if (const GXVStatus begun = begin_reading(record); begun != GXV_OK) return fail(begun);
    if (record.retry) return GXV_OK;
  }
  record.total = sequence_.total;
  const u32 offset = chunk * kChunkWords;
  stream_->read(std::span(record.words).first(std::min(kChunkWords, sequence_.total - offset)));
  if (sequence_.is_last(chunk)) end();
  return GXV_OK;
}

// As fine as the panel the maps are there; others are made first.
GXVStatus BicTransfers::begin_reading(Chunk& record) {
  build_header();
  source_ = block_.current_;
  if (sequence_.scale.is_native()) {
    for (u32 i = 0; i < 3; ++i) header_->data_size[i] = source_->channels[i].data_size;
    build_stream(*source_, sizeof(Header), true);
    return GXV_OK;
  }
  new_ = block_.pool_.take();
  if (!new_) {
    log_error("GXV BICS %s: bic alloc fail\n", "get_bic_data");
    return GXV_NO_MEMORY;
  }
  BicSizes sizes;
  for (u32 i = 0; i < sizes.size(); ++i) sizes[i] = {header_->samples[i].across, header_->samples[i].down};
  sequence_.repeat(0);
  record.retry = 1;
  block_.set_state(UPBlock_BICS_v4::kBicResample);
  const GXVStatus status = block_.processor_->request_resample(
      in_gate<&BicTransfers::resampled>(*this), source_->maps(), new_->maps(), sequence_.scale, sizes);
  if (status != GXV_OK) block_.set_state(UPBlock_BICS_v4::kRunning);
  return status;
}

void BicTransfers::resampled(const BicResult& result) {
  if (result.status == GXV_OK) {
    source_ = nullptr;
    new_->set_scales({sequence_.scale, sequence_.scale, sequence_.scale});
    header_->data_size = result.map_sizes;
    build_stream(*new_, sizeof(Header), true);
  }
  block_.set_state(UPBlock_BICS_v4::kRunning);
  if (result.status == GXV_OK) return;
  log_error("GXV BICS: BIC resample failed [%X].\n", result.status);
  end();
}

void BicTransfers::build_header() {
  const BicParams& params = *block_.params_;
  const BicScale scale = sequence_.scale;
  header_ = std::make_unique<Header>();
  Header& header = *header_;
  header.version = Header::kVersion;
  header.fraction_bits.fill(static_cast<u8>(params.extra_fraction_bits));
  header.sample_bits.fill(static_cast<u8>(params.sample_bits));
  header.one.fill(1);
  header.x_code.fill(code_of(scale.x));
  header.y_code.fill(code_of(scale.y));
  const u16 across = bic_samples_across(block_.pipe.width, scale.x);
  const u16 down = bic_samples_down(block_.pipe.height, scale.y);
  header.samples.fill({across, down});
  header.entries_size.fill(buf_size(across, down, BicTable::entries, params.sample_bits));
  header.gain = block_.gains_;
  header.headroom = block_.headroom_;
  header.ageing = block_.ageing_;
  header.relative_level = static_cast<s32>(std::ldexp(block_.levels_.relative_level, 18));
  panel_id_ = panel_id();
  header.panel_id_length = static_cast<u32>(4 * panel_id_.size());
}

void BicTransfers::build_stream(BicData& tables, u32 header_size, bool has_magic) {
  stream_ = std::make_unique<BicStream>();
  sequence_.total = has_magic;  // the sum
  const auto add = [&](std::span<u32> part) {
    stream_->add(part);
    sequence_.total += static_cast<u32>(part.size());
  };
  if (has_magic) add({&magic_, 1});
  add({reinterpret_cast<u32*>(header_.get()), header_size / sizeof(u32)});
  add(panel_id_);
  for (u32 i = 0; i < 3; ++i) add(words_of(tables.channels[i].entries[0], header_->entries_size[i]));
  for (u32 i = 0; i < 3; ++i) add(words_of(tables.channels[i].data, header_->data_size[i]));
}

// --- From the host ----------------------------------------------------------------------------------------------------

GXVStatus BicTransfers::set_bic_data(const Chunk& record, BlockParameters parameters) {
  if (!block_.can_access_hw()) return GXV_UNSUPPORTED;
  const u32 chunk = static_cast<u32>(parameters[0]);
  const auto [status, retry] = validate_xfer({.kind = BicTransferKind::upload,
                                              .chunk = chunk,
                                              .total = record.total,
                                              .is_possible = block_.state_ == UPBlock_BICS_v4::kRunning});
  if (retry) return GXV_BUSY;
  if (status != GXV_OK) return status;
  if (chunk == 0 && record.total == 0) return end(), GXV_OK;
  const bool is_last = sequence_.is_last(chunk);
  const auto words =
      std::span(record.words).first(std::min(kChunkWords, sequence_.total - chunk * kChunkWords));
  GXVStatus result = GXV_OK;
  if (chunk == 0) {
    result = new_bic_xfer_init();
    if (result == GXV_OK) result = bic_header_verify(words, record.total);
  }
  if (result == GXV_OK) result = receive(words, is_last);
  if (result != GXV_OK || is_last) end();
  return result;
}

GXVStatus BicTransfers::new_bic_xfer_init() {
  bic_trace(BicTrace::kUpload, block_.state_);
  new_ = block_.pool_.take();
  if (!new_) {
    log_error("GXV BICS %s: bic alloc fail\n", __func__);
    return GXV_NO_MEMORY;
  }
  header_ = std::make_unique<Header>();
  return GXV_OK;
}

// Whatever it says decides where the rest goes, so it has to be that of our own tables.
GXVStatus BicTransfers::bic_header_verify(std::span<const u32> words, u32 total) {
  const BicParams& params = *block_.params_;
  Header& header = *header_;
  const bool has_magic = words[0] == bic_protocol::kMagic;
  if (has_magic) words = words.subspan(1);
  const u32 version = words.empty() ? 0 : words[0], size = Header::size(version);
  const auto all = [](const std::array<u8, 3>& values, auto is_good) {
    return std::ranges::all_of(values, is_good);
  };
  const auto is = [](u32 expected) { return [=](u32 value) { return value == expected; }; };
  const auto at_most = [](u32 most) { return [=](u32 value) { return value <= most; }; };
  bool is_good = version >= 1 && version <= Header::kVersion && words.size_bytes() >= size;
  if (is_good) {
    std::memcpy(&header, words.data(), size);
    is_good = all(header.fraction_bits, is(params.extra_fraction_bits)) &&
              all(header.sample_bits, is(params.sample_bits)) && all(header.one, is(1)) &&
              all(header.zero0, at_most(3)) && all(header.zero1, at_most(3)) &&
              all(header.x_code, at_most(2)) && all(header.y_code, at_most(2)) &&
              header.panel_id_length % 4 == 0 && header.panel_id_length <= bic_protocol::kLongestPanelId;
  }
  u64 expected = size + header.panel_id_length + (has_magic ? 8 : 0);
  for (u32 i = 0; i < 3; ++i) {
    const BicData::Channel& channel = new_->channels[i];
    is_good = is_good && header.entries_size[i] == channel.entries[0].size() && header.data_size[i] &&
              header.data_size[i] % 4 == 0 && header.data_size[i] <= channel.data.size();
    expected += u64{header.entries_size[i]} + header.data_size[i];
  }
  if (!is_good || expected != u64{total} * 4) {
    log_error("GXV %s: invalid BIC header\n", __func__);
    return GXV_INVALID;
  }
  expected_id_ = panel_id();
  panel_id_ = expected_id_;  // a very long one is complete with the second chunk only
  if (header.panel_id_length != 4 * panel_id_.size())
    return log_error("GXV %s: bad panel ID\n", __func__), GXV_INVALID;
  build_stream(*new_, size, has_magic);
  return GXV_OK;
}

GXVStatus BicTransfers::receive(std::span<const u32> words, bool is_last) {
  const bool is_whole = stream_->write(words);
  if (panel_id_ != expected_id_) return log_error("GXV %s: bad panel ID\n", "bic_header_verify"), GXV_INVALID;
  if (!is_whole) return GXV_OUT_OF_RANGE;
  return is_last ? install() : GXV_OK;
}

// From the boot loader: the number of words, then the stream.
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
  sequence_.kind = BicTransferKind::upload;
  if (new_bic_xfer_init() == GXV_OK && bic_header_verify(stream, count) == GXV_OK) {
    const GXVStatus status = receive(stream, true);
    if (status == GXV_OUT_OF_RANGE) log_error("CRC mismatch for dBIC");
    log_error("%s: ads=%d", __func__, status == GXV_OK);
  }
  end();
}

GXVStatus BicTransfers::install() {
  const Header& header = *header_;
  for (u32 i = 0; i < 3; ++i)
    if (leads_outside(new_->channels[i], header.data_size[i])) return GXV_INVALID;
  std::array<BicScale, 3> scales;
  for (u32 i = 0; i < 3; ++i) {
    BicData::Channel& channel = new_->channels[i];
    channel.data_size = header.data_size[i];
    scales[i] = {static_cast<u16>(1 << header.x_code[i]), static_cast<u16>(1 << header.y_code[i])};
    block_.ageing_[i] = header.version == 1 ? header.common_ageing : header.ageing[i];
  }
  new_->set_scales(scales);
  new_->clean();
  block_.replace_tables(std::exchange(new_, nullptr));
  return GXV_OK;
}

GXVStatus BicTransfers::fail(GXVStatus status) {
  end();
  return status;
}

// Unless the processor still works for it.
void BicTransfers::end() {
  if (!sequence_.is_active()) return;
  if (block_.state_ == UPBlock_BICS_v4::kHistoryImport || block_.state_ > UPBlock_BICS_v4::kRunning) return;
  bic_trace(BicTrace::kTransferEnd, block_.state_, static_cast<u32>(sequence_.kind), sequence_.next_chunk);
  header_ = nullptr;
  stream_ = nullptr;
  statistics_ = nullptr;
  new_ = source_ = nullptr;
  history_.iomem_free();
  sequence_.end();
  if (block_.state_ == UPBlock_BICS_v4::kRunning) block_.set_state(UPBlock_BICS_v4::kRunning);
}

}  // namespace GXV
