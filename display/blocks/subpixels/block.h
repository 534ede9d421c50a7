// Corrects the panel's subpixels by what the factory has measured of each. There is a data set for every range of brightness;
// the host stores them or brings them, a worker prepares them, and the one that suits the brightness is used.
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
  void load();  // what is stored for this panel; needs the host's memory
  void will_power_off() override { background_.wait_until_idle(); }
  GXVStatus property_changed(RuntimeProperty id, bool is_new) override;

  // Frames (program.cpp)
  GXVStatus program_frame(const SwapRequest& request, bool is_passthrough) override;
  bool is_ready(ActiveRegion&) override { return !settings_changed; }
  GXVStatus program_active_region(const ActiveRegion& region) override;
  void set_brightness(u32 nits);  // 16.16
  u32 brightness_to_code(u32 nits) const;

  // For the host
  GXVStatus upload_chunk(const spuc_protocol::Chunk& chunk, BlockParameters parameters);
  GXVStatus get_status(spuc_protocol::Status& record);

 private:
  using Dataset = std::unique_ptr<SPUCDataset>;

  // Data (data.cpp)
  GXVStatus check_spuc_data(std::span<const u8> data);
  GXVStatus make_room(const SPUCDataset& dataset);
  void finished(bool is_good);

  SPUCDataset* select_dataset() const;
  void program_dataset(const SPUCDataset& dataset);
  void program_tables(const SPUCDataset& dataset);

  SPUCBackground background_;
  std::vector<Dataset> datasets_;
  std::vector<Dataset> replaced_;    // the frame on the glass may still be made with them
  SPUCDataset* building_ = nullptr;  // the background's, until it has finished
  SPUCDataset* current_ = nullptr;   // in the registers; none: the hardware is off
  std::vector<u8> upload_;           // what has come of it
  u32 brightness_ = 0;               // nits in 16.16
  bool has_data_ = false, has_loaded_ = false;
  bool replaces_darkest_greys_ = true;
  Property<RuntimeProperty::enableSPUC> is_wanted_{pipe.properties, *this, false};
};

}  // namespace GXV
