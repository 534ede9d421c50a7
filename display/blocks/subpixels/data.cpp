// Checks the data of a subpixel correction before the block uses it.
#include <algorithm>

#include "common/md5.h"
#include "common/reader.h"
#include "display/blocks/subpixels/block.h"
#include "display/library/log.h"

namespace GXV {
namespace {
constexpr const char* kLogName = "check_spuc_data";

// Reads the header. Fields that the version of the data does not contain keep their defaults.
SpucHeader read_header(std::span<const u8> data) {
  const auto bytes = std::as_bytes(data);
  SpucHeader header;
  Reader start(bytes);
  header.version = start.read<u32>();
  header.key = start.read<u32>();
  if (data.size() < SpucHeader::size(header.version)) return header;
  std::ranges::copy(data.subspan(SpucHeader::kIdOffset, SpucHeader::kIdSize), header.panel_id.begin());
  Reader figures(bytes.subspan(SpucHeader::kNumericFieldsOffset));
  const auto read = [&](auto&... values) { ((values = figures.read<u16>()), ...); };
  if (header.version == 4) read(header.step_across, header.step_down, header.columns, header.rows);
  if (header.version >= 3) read(header.lowest, header.highest);
  header.length = figures.read<u32>();
  return header;
}

GXVStatus check_size(const SpucHeader& header, std::size_t size) {
  const u32 version = header.version, total = SpucHeader::total(version);
  if (size < SpucHeader::size(version)) {
    log_error("%s: Bad metadata / metadata too small for version %d\n", kLogName, version);
    return GXV_ERROR;
  }
  if (!total ||
      (size == total && header.length <= total - SpucHeader::size(version) - SpucHeader::kDigestSize))
    return GXV_OK;
  log_error("%s: Bad data / Compressed data too large at %d for version %d\n", kLogName, header.length,
            version);
  return GXV_ERROR;
}

// Checks whether the data fits the panel. The first format versions are made for a panel of a fixed size and contain no
// data for larger panels.
GXVStatus check_dimensions(const SpucHeader& header, u32 width, u32 height) {
  constexpr u32 kSampleDistance = SpucHeader::kSampleDistance;
  if (header.version >= 3) log_error("%s: MinLum %d, MaxLum %d\n", kLogName, header.lowest, header.highest);
  if (header.columns < width)
    log_error("%s: Format doesn't have enough columns. Got %d, need %d\n", kLogName, header.columns, width);
  else if (header.rows < height)
    log_error("%s: Format doesn't have enough rows. Got %d, need %d\n", kLogName, header.rows, height);
  else if (header.step_across != kSampleDistance || header.step_down != kSampleDistance)
    log_error("%s: Only subsampling of %d (x) x %d (y) supported \n", kLogName, kSampleDistance,
              kSampleDistance);
  else
    return header.lowest > header.highest ? GXV_INVALID : GXV_OK;
  return GXV_ERROR;
}

GXVStatus check_panel_id(const SpucHeader& header, std::span<const u8> id) {
  const auto [ours, theirs] = std::ranges::mismatch(id, header.panel_id);
  if (ours == id.end()) return GXV_OK;
  log_error("%s: DIC id mismatch --> needed %X, got %X at index %d\n", kLogName, *ours, *theirs,
            static_cast<int>(ours - id.begin()));
  return GXV_ERROR;
}

GXVStatus check_digest(const SpucHeader& header, std::span<const u8> data) {
  constexpr u32 kSize = SpucHeader::kDigestSize;
  const u32 total = SpucHeader::total(header.version);
  const u64 end = total ? total - kSize : u64{SpucHeader::size(header.version)} + header.length;
  if (data.size() < end + kSize) {
    log_error("%s: Bad data / data too small for version %d\n", kLogName, header.version);
    return GXV_ERROR;
  }
  const Md5Digest digest = md5({data.first(end)});
  for (u32 i = 0; i < kSize; ++i) {
    log_error("GXV: Checking MD5 at index %d\n", i);
    if (data[end + i] == digest[i]) continue;
    log_error("%s: MD5 mismatch --> needed %X, got %X at index %d\n", kLogName, data[end + i], digest[i], i);
    return GXV_ERROR;
  }
  return GXV_OK;
}
}  // namespace

// Verifies new data and starts to prepare it. Existing data is released only after the new data has been verified.
GXVStatus UPBlock_SPUC_v1::check_spuc_data(std::span<const u8> data) {
  constexpr u32 kLatest = 4;
  constexpr const char* kPanelId = "extended-panel-id";
  SpucHeader header = read_header(data);
  log_error("%s: Trying to load SPUC version = %d, SPUC key value = %X\n", kLogName, header.version,
            header.key);
  if (header.version < 1 || header.version > kLatest || header.key != SpucHeader::kKey) {
    log_error("GXV: Version or Magic Key do not match!\n");
    return GXV_UNSUPPORTED;
  }
  const std::vector<u8> id = pipe.read_host_product_property(kPanelId);
  if (building_) return GXV_BUSY;  // during the previous call, the host has sent other data
  if (id.size() != SpucHeader::kIdSize) {
    log_error("%s: Expected key %s not found\n", kLogName, kPanelId);
    return GXV_ERROR;
  }
  GXVStatus status = check_size(header, data.size());
  if (status == GXV_OK) status = check_dimensions(header, pipe.width, pipe.height);
  if (status == GXV_OK) status = check_panel_id(header, id);
  if (status == GXV_OK) status = check_digest(header, data);
  if (status != GXV_OK) return status;

  auto dataset = std::make_unique<SPUCDataset>(header, pipe.width, pipe.height);
  if (header.version < 3) dataset->highest = pipe.highest_brightness;
  status = evict_overlapping_datasets(*dataset);
  if (status != GXV_OK) return status;
  building_ = dataset.get();  // refuses other data that the host sends during the following calls
  if (!dataset->alloc_planes()) {
    building_ = nullptr;
    return GXV_NO_MEMORY;
  }
  replaces_darkest_greys_ = pipe.read_node_u32("spuc-lut-war", 1) != 0;
  datasets_.push_back(std::move(dataset));
  const auto compressed = data.subspan(SpucHeader::size(header.version), header.length);
  background_.start(*building_, {compressed.begin(), compressed.end()});
  return GXV_OK;
}

GXVStatus UPBlock_SPUC_v1::evict_overlapping_datasets(const SPUCDataset& dataset) {
  const auto overlaps = [&](const CorrectionDataset& other) {
    return dataset.highest > other->lowest && dataset.lowest < other->highest;
  };
  if (std::ranges::any_of(datasets_, [&](const CorrectionDataset& each) {
        return each.get() == current_ && overlaps(each);
      })) {
    log_error("%s: Cannot override currently programmed dataset. Disable spuc to reload\n", kLogName);
    return GXV_ERROR;
  }
  const auto find = [&] { return std::ranges::find_if(datasets_, overlaps); };
  for (auto other = find(); other != datasets_.end(); other = find()) {
    log_error("%s: Removing old data with min_lum %x max_lum %x because of new with min_lum %x max_lum %x\n",
              kLogName, (*other)->lowest, (*other)->highest, dataset.lowest, dataset.highest);
    replaced_.push_back(std::move(*other));
    datasets_.erase(other);
  }
  return GXV_OK;
}

void UPBlock_SPUC_v1::on_dataset_built(bool is_valid) {
  SPUCDataset& dataset = *std::exchange(building_, nullptr);
  if (!is_valid) return;
  dataset.is_ready = has_data_ = true;
  is_requested_.set_and_notify_host(pipe.properties, true);
  settings_changed = true;
  pipe.request_kpe();
}

}  // namespace GXV
