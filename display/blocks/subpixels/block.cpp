#include "display/blocks/subpixels/block.h"

#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {

using spuc_protocol::Chunk;
using spuc_protocol::Status;

bool UPBlock_SPUC_v1::did_boot() {
  pipe.block_data.add<nullptr, &UPBlock_SPUC_v1::upload_chunk>(spuc_protocol::kData, *this, {3, 8});
  pipe.block_data.add<&UPBlock_SPUC_v1::get_status>(spuc_protocol::kStatus, *this);
  log_error("SPUC Processor init\n");
  background_.init([this](bool is_valid) {
    static_cast<void>(pipe.block_data.in_gate([&] {
      on_dataset_built(is_valid);
      return GXV_OK;
    }));
  });
  return true;
}

void UPBlock_SPUC_v1::load() {
  enum Mode : u32 { kUploadedData, kStored };
  constexpr const char* kKey = "spuc-data";
  if (std::exchange(has_loaded_, true) || building_) return;
  u32 mode = gxv_boot_arg("gxv_spuc_mode", kStored);
  if (mode > kStored) {
    log_error("GXV %s: Illegal spuc mode requested; secure mode selected.\n", "init");
    mode = kStored;
  }
  if (mode != kStored) return;
  background_.set_background_state(SPUCBackground::kReadingData);
  const std::vector<u8> data = pipe.read_host_display_property(kKey);
  if (data.empty())
    log_error("Expected key %s not found\n", kKey);
  else if (check_spuc_data(data) == GXV_OK)  // the function logs the reason if the data is not valid
    return;
  if (!building_) background_.set_background_state(SPUCBackground::kIdle);
}

GXVStatus UPBlock_SPUC_v1::on_property_changed(RuntimeProperty id, bool is_new) {
  log_error("GXV SPUC: to_enable %d spuc_enable_req %d programmed.valid %d\n", is_requested_ != is_new,
            +is_requested_, current_ != nullptr);
  if (is_requested_ && !has_data_) {
    log_error("GXV SPUC: Cannot enable - no valid data!\n");
    return GXV_ERROR;
  }
  return UPBlock::on_property_changed(id, is_new);
}

// Receives the chunks of a new data set in order. The first chunk starts a new upload.
GXVStatus UPBlock_SPUC_v1::upload_chunk(const Chunk& chunk, BlockParameters parameters) {
  constexpr u64 kSize = spuc_protocol::kChunkSize, kMaxSize = 512 * 1024;
  if (building_) return GXV_BUSY;
  const u64 index = parameters[0], total = parameters[2],
            chunks = (u64{chunk.total} + 999) / Chunk::kWordCount;
  if (index == 0) upload_.clear();
  const u64 start = upload_.size();
  const bool is_last = index + 1 == chunks;
  const u64 size = is_last ? total - start : kSize;
  if (index != start / kSize || index >= chunks || total > kMaxSize || start > total || size > kSize ||
      size > total - start) {
    upload_ = {};
    return GXV_ERROR;
  }
  upload_.reserve(total);
  const u8* const bytes = reinterpret_cast<const u8*>(chunk.words.data());
  upload_.insert(upload_.end(), bytes, bytes + size);
  if (!is_last) return GXV_OK;
  return check_spuc_data(std::exchange(upload_, {})) == GXV_OK ? GXV_OK : GXV_UNSUPPORTED;
}

GXVStatus UPBlock_SPUC_v1::get_status(Status& record) {
  const auto nits = [](u32 value) { return static_cast<float>(value) / 65536; };
  record = {.version = 1, .brightness = nits(brightness_), .is_enabled = current_ != nullptr};
  for (const CorrectionDataset& each : datasets_) {
    if (record.count == Status::kMaxDatasets) break;
    record.sets[record.count++] = {1, each->version, nits(each->lowest), nits(each->highest), each->is_ready};
  }
  if (!current_) return GXV_OK;
  record.has_current = 1;
  record.current_version = current_->version;
  record.current_lowest = nits(current_->lowest);
  record.current_highest = nits(current_->highest);
  record.current_is_ready = current_->is_ready;
  return GXV_OK;
}

}  // namespace GXV
