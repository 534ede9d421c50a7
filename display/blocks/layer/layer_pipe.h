// A layer pipe fetches one layer from memory, crops and turns it, scales it to its place on the panel, and converts its
// colours for the blender.
#pragma once
// needs: display/blocks/layer/active_region.cpp display/blocks/layer/layer_state.cpp
#include "display/block_base/block.h"
#include "display/blocks/layer/colours.h"
#include "display/blocks/layer/format.h"
#include "display/blocks/layer/scaler.h"
#include "display/surfaces/planes.h"

namespace GXV {

class UPBlock_GenPipe_v2 final : public UPBlock {
 public:
  UPBlock_GenPipe_v2(PipeServices& pipe, u32 index) : UPBlock(pipe), registers_{stream, index * 0x8000} {}

  bool did_boot() override;
  void did_stop() override;
  void require_full_program() override;
  u32 read_status() override;

  // Frames mostly differ in where their pixels lie. Only if a layer looks different, all of it is programmed.
  GXVStatus program_layer(const SwapRequest& request, PlaneInput& input);
  GXVStatus program_active_region(const ActiveRegion& region) override;
  // Of what is shown, with its light as it is now. It goes to where the stream leads; the next frame brings it nevertheless.
  void program_output_matrix();
  void set_scale_source(const float* part) { colours_.set_scale_source(part); }  // of its light

  bool is_enabled() const;
  bool get_programmed_size(u32* width, u32* height) const;  // false: it shows nothing
  bool check_decompression_failure(bool clear);
  static bool max_planes(u32* planes);
  static void get_limits(u32* words, u32* runs);  // of registers, that make up the output matrix
  // Adds up what the record of a frame's statistics says of the layers, or begins anew.
  static void accumulate_stats(std::span<const float, 129> record, float* first, float* second,
                               bool accumulate);

  struct BootSurface {
    u32 format;
    u32 addresses[2], bytes_per_row[2];
  };
  bool read_boot_surface(BootSurface* surface) const;  // what the boot loader shows; false: nothing known

 private:
  u32 control_of(const Layer& layer, const PixelFormatDescriptor& format) const;
  GXVStatus program_look(const Layer& layer, const PixelFormatDescriptor& format);
  GXVStatus program_surface(const Layer& layer, const PixelFormatDescriptor& format);
  GXVStatus program_plane(const HostSurface& surface, u32 index);
  void program_addresses(u64 address);
  void program_regions(const Layer& layer, LayerFormat word);
  void program_place(const Layer& layer, const PixelFormatDescriptor& format);
  void program_edges(const Layer& layer);

  static constexpr u32 kCaptured = 5;
  static constexpr u32 kOff = kSwapLayers, kUnknown = kOff + 1;

  const LayerRegisters registers_;
  LayerScaler scaler_;
  LayerColours colours_;
  std::array<u32, kCaptured> captured_{};
  u32 layer_ = kUnknown;  // programmed last
  Layer look_;            // its address may be an older one
  std::array<PlanePlace, 2> places_;
  u32 plane_count_ = 0;
  bool needs_captured_ = true, is_unscaled_ = false;
};

}  // namespace GXV
