// Corrects the subpixels of the panel with individual measurements of the factory. Each data set covers a range of
// brightness. Data sets are stored on the device or uploaded by the host, and prepared by a worker. The block uses the
// data set for the current brightness.
#pragma once
// needs: display/blocks/subpixels/data.cpp display/blocks/subpixels/program.cpp
#include <memory>

#include "display/block_base/block.h"
#include "display/blocks/subpixels/background.h"
#include "display/blocks/subpixels/protocol.h"

namespace GXV {

class UPBlock_SPUC_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void load();  // loads the data stored for this panel; needs memory that the host provides
  void will_power_off() override { background_.wait_until_idle(); }
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;

  // Writes the correction to the hardware with a frame (program.cpp).
  GXVStatus program_frame(const SwapRequest& request, bool is_passthrough) override;
  bool is_ready(ActiveRegion&) override { return !settings_changed; }
  GXVStatus program_active_region(const ActiveRegion& region) override;
  void set_brightness(u32 nits);  // sets the brightness of the panel, in nits (16.16)
  u32 brightness_to_code(u32 nits) const;

  // Data sets that the host uploads, and their status.
  GXVStatus upload_chunk(const spuc_protocol::Chunk& chunk, BlockParameters parameters);
  GXVStatus get_status(spuc_protocol::Status& record);

 private:
  using CorrectionDataset = std::unique_ptr<SPUCDataset>;

  // Checks and stores data sets (data.cpp).
  GXVStatus check_spuc_data(std::span<const u8> data);
  GXVStatus evict_overlapping_datasets(const SPUCDataset& dataset);
  void on_dataset_built(bool is_valid);

  SPUCDataset* select_dataset() const;
  void program_dataset(const SPUCDataset& dataset);
  void program_tables(const SPUCDataset& dataset);

  SPUCBackground background_;
  std::vector<CorrectionDataset> datasets_;
  std::vector<CorrectionDataset> replaced_;  // data sets that the displayed frame may still use
  SPUCDataset* building_ = nullptr;          // the data set that the worker is preparing
  SPUCDataset* current_ = nullptr;           // the data set in the registers; null: the correction is off
  std::vector<u8> upload_;                   // the part of the upload that has been received
  u32 brightness_ = 0;                       // nits as a 16.16 number
  bool has_data_ = false, has_loaded_ = false;
  bool replaces_darkest_greys_ = true;
  Property<RuntimeProperty::enableSPUC> is_requested_{pipe.properties, *this, false};
};

}  // namespace GXV
