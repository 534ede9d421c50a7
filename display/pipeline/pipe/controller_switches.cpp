#include "display/pipeline/pipe/controller_switches.h"

#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
struct Switch {
  RuntimeProperty id;
  u32 value;
  const char* boot_argument = nullptr;
  bool is_told = false;  // whether the controller must be notified of changes
};
using Id = RuntimeProperty;
constexpr std::array kSwitches{
    Switch{Id::enableAPTCDFD, false, "gxv_apt_cdfd", true},
    Switch{Id::enableAPTPRC, true, "gxv_apt_prc", true},
    Switch{Id::enableAPTCA, true, "gxv_apt_ca", true},
    Switch{Id::enableAPTPDC, true, "gxv_pdc", true},
    Switch{Id::enableAPTPDCPM, true, nullptr, true},
    Switch{Id::aptFixedRR, 0, "gxv_forced_rr", true},
    Switch{Id::pdcSettleCount, 1},
    Switch{Id::pdcSaveLongFrames, false},
    Switch{Id::pdcSaveRepeatUnstablePCC, false},
    Switch{Id::panicOnChargeOOB, false, "gxv_panic_ca_oob"},
    Switch{Id::panicOnChargeParity, false, "gxv_panic_ca_imparity"},
    Switch{Id::panicOnStuckPolarity, false, "gxv_panic_stuck_polarity"},
    Switch{Id::limitRefreshRate, false},
    Switch{Id::enableFrameInfoForRepeats, false},
    Switch{Id::adclLoadAll, true},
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
