// A layer pipe reads a layer from memory, crops and rotates it, scales it to its size on the panel and converts its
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
  void mark_all_registers_dirty() override;
  u32 read_status() override;

  // Programs a layer. All registers are written only if the layer looks different from the previous one. Most frames
  // only change the address of the pixels.
  GXVStatus program_layer(const SwapRequest& request, PlaneInput& input);
  GXVStatus program_active_region(const ActiveRegion& region) override;
  // Writes the output matrix for the displayed layer and its current brightness to the stream, so that the layer can be
  // dimmed without a new frame. The next frame writes the matrix again.
  void program_output_matrix();
  // `dimming_factor` points to the layer's dimming factor: 1, or less while the layer is dimmed.
  void set_scale_source(const float* dimming_factor) { colours_.set_scale_source(dimming_factor); }

  bool is_enabled() const;
  bool get_programmed_size(u32* width, u32* height) const;  // returns false if no layer is shown
  bool check_decompression_failure(bool clear);
  static bool max_planes(u32* planes);
  // Returns the most that `program_output_matrix` writes: the number of registers, and of contiguous groups of them.
  static void get_limits(u32* words, u32* runs);
  // Adds the memory traffic of the layers to `*first` and `*second`. A frame's statistics (`record`) contain four
  // values for each of these sums. If `accumulate` is false, the previous sums are replaced.
  static void accumulate_stats(std::span<const float, 129> record, float* first, float* second,
                               bool accumulate);

  struct BootSurface {
    u32 format;
    u32 addresses[2], bytes_per_row[2];
  };
  // Describes the picture that the boot loader has left. Returns false if its format is unknown.
  bool read_boot_surface(BootSurface* surface) const;

 private:
  u32 layer_control(const Layer& layer, const PixelFormatDescriptor& format) const;
  GXVStatus program_format_and_colours(const Layer& layer, const PixelFormatDescriptor& format);
  GXVStatus program_surface(const Layer& layer, const PixelFormatDescriptor& format);
  GXVStatus program_plane(const HostSurface& surface, u32 index);
  void program_plane_addresses(u64 address);
  void program_regions(const Layer& layer, LayerFormat word);
  void program_position(const Layer& layer, const PixelFormatDescriptor& format);
  void program_layer_edges(const Layer& layer);

  static constexpr u32 kCapturedRegisterCount = 5;
  static constexpr u32 kLayerOff = kSwapLayerCount, kUnknownLayer = kLayerOff + 1;

  const LayerRegisters registers_;
  LayerScaler scaler_;
  LayerColours colours_;
  std::array<u32, kCapturedRegisterCount> captured_{};
  u32 layer_ = kUnknownLayer;  // index of the layer that was programmed last
  Layer programmed_;           // the layer for which all registers were last written
  std::array<PlanePosition, 2> places_;
  u32 plane_count_ = 0;
  bool needs_captured_ = true, is_unscaled_ = false;
};

}  // namespace GXV
