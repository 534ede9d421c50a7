// The supplies, the reset and the clock of the built-in panel: their keys in the system management controller, and the
// values that switch them on and off
#pragma once
#include "display/panel/supplies.h"

constexpr SmcLineSwitch kPanelReset{'gP0c', 0xFFFF'0024, 0x0300'0001};
constexpr SmcLineSwitch kPanelClock{'gP08', 0x0300'0004, 0x0300'0001};
constexpr SmcLineSwitch kPanelVdd{'rBK2', 0x0501'0001, 0x0501'0000};
// This supply is never switched off, because other hardware needs it as well.
constexpr SmcLineSwitch kPanelDvdd{'rBK3', 0x0502'0001, 0x0502'0001};
constexpr SmcLineSwitch kPanelVci{'rLD5', 1, 0};
