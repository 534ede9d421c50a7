// Carries out the requests of the host's boot loader to the built-in display, before the host's display driver has
// started. Requests run one after the other in the gate of the framebuffer, unless stated otherwise.
#pragma once
#include "display/pipeline/unified_pipeline.h"
#include "display/registry/host_services.h"
#include "display/service/boot_loader/layer.h"
#include "display/service/boot_loader/preset.h"

struct BootModeLists {
  std::vector<BootTimingMode> timings;
  std::vector<BootColourMode> colours;
};

class BootDisplay {
 public:
  explicit BootDisplay(UnifiedPipeline& framebuffer) : framebuffer_(framebuffer) {}

  UnifiedPipeline& framebuffer() { return framebuffer_; }

  // --- The display (display.cpp) ------------------------------------------------------------------------------------
  GXVStatus display_power_set(const BootPowerSetting& power);
  GXVStatus brightness_set(const BootBrightness& brightness);
  GXVStatus brightness_config_set(const BootBrightnessSetting& setting);
  GXVStatus display_detect(BootDisplayDetectionAnswer& answer);
  BootModeLists get_mode_lists();
  GXVStatus mode_set(const BootDisplayModes& modes);

  // Maps memory that the boot loader provides for a certain purpose, and passes it to the pipe (resources.cpp). For
  // most purposes, only the first memory that can be mapped is used.
  void save_resource(const BootMemoryResource& resource);

  // --- Settings (settings.cpp) --------------------------------------------------------------------------------------
  GXVStatus pyx_parameter_set(const BootParameter& parameter);
  GXVStatus pyx_matrix_set(const BootColourMatrix& matrix);
  GXVStatus pyx_property_set(const BootProperty& property);
  GXVStatus pyx_property_get(const BootPropertyId& id, BootProperty& answer);
  GXVStatus pyx_named_property_set(const BootNamedProperty& property);
  GXVStatus pyx_named_property_get(const BootPropertyName& name, BootNamedProperty& answer);
  GXVStatus pyx_bcon_regs_rw(const BootPanelRegister& wanted, BootPanelRegisterAnswer& answer);

  // --- Swaps (swaps.cpp) --------------------------------------------------------------------------------------------
  // Displays this surface in layer 0. The other layers stay visible.
  GXVStatus surface_set(const BootSurface& surface);
  GXVStatus pyx_swap_begin_set(BootSwapStartAnswer& answer);
  GXVStatus pyx_swap_layer_set(const BootLayer& layer);
  GXVStatus pyx_swap_timestamp_set(const BootSwapTime& time);
  GXVStatus pyx_swap_end_set(const BootSwapEnd&);
  // Other threads may enter the gate while this function waits.
  GXVStatus pyx_swap_wait_set(const BootSwapWait& wait);

 private:
  bool has_modes();  // returns whether the link reports its modes
  GXVStatus set_panel_mode(u32 colour, u32 timing);
  // Returns the settings with which the built-in display was used last.
  std::optional<DisplayPreset> preset() {
    if (framebuffer_.pipe().is_external_link) return std::nullopt;
    return DisplayPreset::read(read_host_product_property(DisplayPreset::kProductDataKey));
  }
  // Returns whether the pixels of all layers of the swap are available.
  bool covers_display(const GXVSwap& swap) const;
  GXVStatus submit(GXVSwap& swap);
  void remove_layer(u32 slot);

  UnifiedPipeline& framebuffer_;
  CommandRecordQueue records_;
  // Limit for BootMemoryResource::index, which is the purpose of memory that the boot loader provides.
  static constexpr u32 kBootResourceCount = 14;
  std::array<bool, kBootResourceCount> has_resource_{};
  GXVSwap swap_{};
  bool has_swap_ = false;  // whether a swap has begun but not ended
};
