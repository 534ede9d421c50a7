// Sends compensation maps to the host.
#include <cmath>
#include <cstring>

#include "display/burnin/block.h"
#include "display/burnin/trace_ring.h"
#include "display/library/log.h"

namespace GXV {
namespace {
std::span<u32> as_words(IoMemory& memory, u32 size) { return memory.as<u32>().first(size / sizeof(u32)); }
}  // namespace

GXVStatus BicTransfers::get_bic_data(Chunk& record, BlockParameters parameters) {
  const u32 chunk = static_cast<u32>(parameters[0]);
  const BicSubsampling scale{static_cast<u16>(parameters[1]), static_cast<u16>(parameters[2])};
  const bool is_running = block_.state_ == UPBlock_BICS_v4::kRunning;
  if (!can_access_hw()) return GXV_UNSUPPORTED;
  if (chunk == 0) {
    bic_trace(BicTrace::kReadRequest, block_.state_, scale.word(), static_cast<u32>(parameters[3]));
    if (!is_running) return GXV_BUSY;
    if (!block_.current_ || !block_.current_->is_initialised || !block_.current_->is_full_resolution())
      return GXV_UNSUPPORTED;
  }
  const auto [status, retry] = validate_xfer({.kind = BicTransferKind::read,
                                              .chunk = chunk,
                                              .scale = scale,
                                              .id = static_cast<u32>(parameters[3]),
                                              .is_possible = is_running});
  record.retry = retry;
  record.transfer = sequence_.id;
  record.key = key_;
  if (status != GXV_OK || retry) return status;
  if (!header_) {
    if (const GXVStatus begun = begin_compensation_read(record); begun != GXV_OK) return fail_transfer(begun);
    if (record.retry) return GXV_OK;
  }
  record.total = sequence_.total;
  const u32 offset = chunk * Chunk::kWordCount;
  stream_->read(std::span(record.words).first(std::min(Chunk::kWordCount, sequence_.total - offset)));
  if (sequence_.is_last(chunk)) end_transfer();
  return GXV_OK;
}

// Begins to send compensation maps to the host. Maps at full resolution exist already; maps at other resolutions must
// be calculated first.
GXVStatus BicTransfers::begin_compensation_read(Chunk& record) {
  build_header();
  source_ = block_.current_;
  if (sequence_.scale.is_full_resolution()) {
    for (u32 i = 0; i < 3; ++i) header_->data_size[i] = source_->channels[i].data_size;
    build_stream(*source_, sizeof(Header), true);
    return GXV_OK;
  }
  new_ = block_.pool_.allocate();
  if (!new_) {
    log_error("GXV BICS %s: bic alloc fail\n", "get_bic_data");
    return GXV_NO_MEMORY;
  }
  BicMapSizes sizes;
  for (u32 i = 0; i < sizes.size(); ++i) sizes[i] = {header_->samples[i].across, header_->samples[i].down};
  sequence_.repeat(0);
  record.retry = 1;
  block_.set_state(UPBlock_BICS_v4::kBicResample);
  const GXVStatus status =
      block_.processor_->request_resample(make_gated_completion<&BicTransfers::on_resampled>(*this),
                                          source_->maps(), new_->maps(), sequence_.scale, sizes);
  if (status != GXV_OK) block_.set_state(UPBlock_BICS_v4::kRunning);
  return status;
}

void BicTransfers::on_resampled(const BicResult& result) {
  if (result.status == GXV_OK) {
    source_ = nullptr;
    new_->set_scales({sequence_.scale, sequence_.scale, sequence_.scale});
    header_->data_size = result.map_sizes;
    build_stream(*new_, sizeof(Header), true);
  }
  block_.set_state(UPBlock_BICS_v4::kRunning);
  if (result.status == GXV_OK) return;
  log_error("GXV BICS: BIC resample failed [%X].\n", result.status);
  end_transfer();
}

void BicTransfers::build_header() {
  const BicParams& params = *block_.params_;
  const BicSubsampling scale = sequence_.scale;
  header_ = std::make_unique<Header>();
  Header& header = *header_;
  header.version = Header::kVersion;
  header.fraction_bits.fill(static_cast<u8>(params.extra_fraction_bits));
  header.sample_bits.fill(static_cast<u8>(params.sample_bits));
  header.one.fill(1);
  header.x_exponent.fill(scale.x_exponent());
  header.y_exponent.fill(scale.y_exponent());
  const u16 across = bic_sample_column_count(block_.pipe.width, scale.x);
  const u16 down = bic_sample_row_count(block_.pipe.height, scale.y);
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
  sequence_.total = has_magic;  // the checksum needs one word; it only exists together with the magic number
  const auto add = [&](std::span<u32> part) {
    stream_->add(part);
    sequence_.total += static_cast<u32>(part.size());
  };
  if (has_magic) add({&magic_, 1});
  add({reinterpret_cast<u32*>(header_.get()), header_size / sizeof(u32)});
  add(panel_id_);
  for (u32 i = 0; i < 3; ++i) add(as_words(tables.channels[i].entries, header_->entries_size[i]));
  for (u32 i = 0; i < 3; ++i) add(as_words(tables.channels[i].data, header_->data_size[i]));
}

GXVStatus BicTransfers::fail_transfer(GXVStatus status) {
  end_transfer();
  return status;
}

// Ends the transfer, unless the burn-in processor still executes a command for it.
void BicTransfers::end_transfer() {
  if (!sequence_.is_active()) return;
  if (block_.state_ == UPBlock_BICS_v4::kHistoryImport || block_.state_ > UPBlock_BICS_v4::kRunning) return;
  bic_trace(BicTrace::kTransferEnd, block_.state_, static_cast<u32>(sequence_.kind), sequence_.next_chunk);
  header_ = nullptr;
  stream_ = nullptr;
  statistics_ = nullptr;
  new_ = source_ = nullptr;
  history_.iomem_free();
  collected_ = kNoExposureAdded;
  sequence_.end();
  if (block_.state_ == UPBlock_BICS_v4::kRunning) block_.set_state(UPBlock_BICS_v4::kRunning);
}

}  // namespace GXV
