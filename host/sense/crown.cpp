#include "host/sense/crown.h"

#include "sense/merva/protocol.h"

namespace host {
std::optional<CrownRotation> parse_crown_rotation(const SensingReport& report) {
  const auto turn = decode_report<MervaTurnReport>(report, kMerva, kMervaTurn);
  if (!turn) return std::nullopt;
  return CrownRotation{turn->steps, static_cast<double>(turn->elapsed) / 32768, turn->header.is_held != 0};
}

std::optional<CrownOrientation> parse_crown_orientation(const SensingReport& report) {
  const auto orientation = decode_report<MervaOrientationReport>(report, kMerva, kMervaOrientation);
  if (!orientation) return std::nullopt;
  return CrownOrientation{orientation->steps, orientation->duration / 1e3};
}

IoStatus set_crown_mode(SensingHost& host, CrownMode mode) {
  constexpr u8 kRunState = 0;
  if (const IoStatus status = host.trigger(kMerva); status != IoStatus::ok) return status;
  return host.set(kMerva, kRunState, {static_cast<u8>(mode)}).status;
}

}  // namespace host
