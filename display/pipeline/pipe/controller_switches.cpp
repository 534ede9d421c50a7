#include "display/pipeline/pipe/controller_switches.h"

#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
struct SwitchDefault {
  RuntimeProperty id;
  u32 value;
  const char* boot_argument = nullptr;
  bool is_told = false;  // whether the controller must be notified of changes
};
using Id = RuntimeProperty;
constexpr std::array kSwitches{
    SwitchDefault{Id::enableAPTCDFD, false, "gxv_apt_cdfd", true},
    SwitchDefault{Id::enableAPTPRC, true, "gxv_apt_prc", true},
    SwitchDefault{Id::enableAPTCA, true, "gxv_apt_ca", true},
    SwitchDefault{Id::enableAPTPDC, true, "gxv_pdc", true},
    SwitchDefault{Id::enableAPTPDCPM, true, nullptr, true},
    SwitchDefault{Id::aptFixedRR, 0, "gxv_forced_rr", true},
    SwitchDefault{Id::pdcSettleCount, 1},
    SwitchDefault{Id::pdcSaveLongFrames, false},
    SwitchDefault{Id::pdcSaveRepeatUnstablePCC, false},
    SwitchDefault{Id::panicOnChargeOOB, false, "gxv_panic_ca_oob"},
    SwitchDefault{Id::panicOnChargeParity, false, "gxv_panic_ca_imparity"},
    SwitchDefault{Id::panicOnStuckPolarity, false, "gxv_panic_stuck_polarity"},
    SwitchDefault{Id::limitRefreshRate, false},
    SwitchDefault{Id::enableFrameInfoForRepeats, false},
    SwitchDefault{Id::adclLoadAll, true},
};
}  // namespace

ControllerSwitches::ControllerSwitches(PropMgr& properties) {
  static_assert(kSwitches.size() == std::tuple_size_v<decltype(values_)>);
  for (u32 i = 0; i < values_.size(); ++i) {
    values_[i] = {kSwitches[i].id, kSwitches[i].is_told ? this : nullptr, kSwitches[i].value};
    properties.addProp(values_[i]);
  }
}

void ControllerSwitches::did_boot() {
  for (u32 i = 0; i < values_.size(); ++i)
    if (const char* const name = kSwitches[i].boot_argument) {
      const u32 value = gxv_boot_arg(name, kSwitches[i].value);
      const bool is_flag = getRuntimePropertyType(kSwitches[i].id) == RuntimePropertyType::boolean;
      values_[i].value = is_flag ? value != 0 : value;
    }
}

}  // namespace GXV
