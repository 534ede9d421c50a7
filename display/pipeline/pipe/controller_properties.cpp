#include "display/pipeline/pipe/controller_properties.h"

#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
struct ControllerProperty {
  RuntimeProperty id;
  u32 value;
  const char* boot_argument = nullptr;
  bool is_told = false;  // whether the controller must be notified of changes
};
constexpr std::array kControllerProperties{
    ControllerProperty{RuntimeProperty::enableAPTCDFD, false, "gxv_apt_cdfd", true},
    ControllerProperty{RuntimeProperty::enableAPTPRC, true, "gxv_apt_prc", true},
    ControllerProperty{RuntimeProperty::enableAPTCA, true, "gxv_apt_ca", true},
    ControllerProperty{RuntimeProperty::enableAPTPDC, true, "gxv_pdc", true},
    ControllerProperty{RuntimeProperty::enableAPTPDCPM, true, nullptr, true},
    ControllerProperty{RuntimeProperty::aptFixedRR, 0, "gxv_forced_rr", true},
    ControllerProperty{RuntimeProperty::pdcSettleCount, 1},
    ControllerProperty{RuntimeProperty::pdcSaveLongFrames, false},
    ControllerProperty{RuntimeProperty::pdcSaveRepeatUnstablePCC, false},
    ControllerProperty{RuntimeProperty::panicOnChargeOOB, false, "gxv_panic_ca_oob"},
    ControllerProperty{RuntimeProperty::panicOnChargeParity, false, "gxv_panic_ca_imparity"},
    ControllerProperty{RuntimeProperty::panicOnStuckPolarity, false, "gxv_panic_stuck_polarity"},
    ControllerProperty{RuntimeProperty::limitRefreshRate, false},
    ControllerProperty{RuntimeProperty::enableFrameInfoForRepeats, false},
    ControllerProperty{RuntimeProperty::adclLoadAll, true},
};
}  // namespace

ControllerProperties::ControllerProperties(PropMgr& properties) {
  static_assert(kControllerProperties.size() == std::tuple_size_v<decltype(values_)>);
  for (u32 i = 0; i < values_.size(); ++i) {
    values_[i] = {kControllerProperties[i].id, kControllerProperties[i].is_told ? this : nullptr,
                  kControllerProperties[i].value};
    properties.addProp(values_[i]);
  }
}

void ControllerProperties::did_boot() {
  for (u32 i = 0; i < values_.size(); ++i)
    if (const char* const name = kControllerProperties[i].boot_argument) {
      const u32 value = gxv_boot_arg(name, kControllerProperties[i].value);
      const bool is_flag =
          getRuntimePropertyType(kControllerProperties[i].id) == RuntimePropertyType::boolean;
      values_[i].value = is_flag ? value != 0 : value;
    }
}

}  // namespace GXV
