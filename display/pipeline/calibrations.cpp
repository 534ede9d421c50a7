// What the factory has measured may become known, or better known, while the display runs.
#include <algorithm>
#include <iterator>

#include "display/library/log.h"
#include "display/pipeline/pipe.h"

namespace GXV {

// Keys of the platform expert's properties, and what is done about each.
const UPPipe::Calibration UPPipe::kCalibrations[] = {
    {"primary-calibration-matrix",
     [](UPPipe& pipe) {
       return pipe.colour_.load_calibration(pipe.read_product_data("primary-calibration-matrix"));
     }},
    {"gamma-calibration-lut", [](UPPipe& pipe) { return pipe.prc_.regenerate_luts(); }},
};

void UPPipe::load_calibration(std::string_view key) {
  const auto* const found = std::ranges::find(kCalibrations, key, &Calibration::key);
  if (found == std::end(kCalibrations)) return;
  if (found->load(*this))
    request_kpe();
  else
    log_error("GXV: %s load failed!\n", found->key.data());
}

}  // namespace GXV
