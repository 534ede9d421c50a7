#include "display/vsh/processor.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "display/burnin/protocol.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/platform/gxv_boot_args.h"
#include "display/registry/config.h"
#include "display/registry/host_services.h"

namespace GXV {
namespace {
constexpr const char *kVshCalibrationKey = "wusk-t0-data", *kStoredVshValueKey = "display-vsh-comp";
}

void VSHProcessor::did_boot(TemperatureCompensator1D& compensator) {
  constexpr u32 kAtStart = 1;
  loads_at_start_ = gxv_boot_arg("gxv_vsh_mode", kAtStart) == kAtStart;
  if (loads_at_start_) static_cast<void>(load_calibration());
  pipe_.block_data.add<nullptr, &VSHProcessor::set_vsh_data>(33, *this, {2, 2});
  pipe_.block_data.add<&VSHProcessor::get_aot_record_a>(39, *this);
  attached(compensator);
}

void VSHProcessor::attached(TemperatureCompensator1D& compensator) {
  compensator_ = &compensator;
  compensator.attach(*this);
}

// --- Calibration data from the factory --------------------------------------------------------------------------------

GXVStatus VSHProcessor::load_calibration() {
  const std::vector<u8> data = read_config_data(kVshCalibrationKey);
  if (data.empty()) return GXV_ERROR;
  return check_vsh_data(data) == GXV_OK ? GXV_OK : GXV_UNSUPPORTED;
}

GXVStatus VSHProcessor::check_vsh_data(std::span<const u8> data) {
  if (data.size() != sizeof(VshCalibration)) {
    log_error("GXV: Size mismatch in Full VSH Data\n");
    return GXV_UNSUPPORTED;
  }
  auto found = std::make_unique<VshCalibration>();
  std::memcpy(found.get(), data.data(), data.size());
  log_error("%s: Trying to load VSH version = %d, VSH key value = 0x%x\n", __func__, found->version,
            found->key);
  if (found->version != VshCalibration::kVersion || found->key != VshCalibration::kKey) {
    log_error("GXV: Version or Magic Key do not match!\n");
    return GXV_UNSUPPORTED;
  }
  if (found->length != VshCalibration::kByteCount) return GXV_UNSUPPORTED;
  const Md5Digest digest = md5({data.first(offsetof(VshCalibration, digest))});
  for (u32 i = 0; i < digest.size(); ++i)
    if (digest[i] != found->digest[i]) {
      log_error("%s: MD5 mismatch --> needed 0x%x, got 0x%x at index %d\n", __func__, found->digest[i],
                digest[i], i);
      return GXV_ERROR;
    }
  calibration_ = std::move(found);
  return GXV_OK;
}

// Receives the calibration data from the host. They must be in a single record.
GXVStatus VSHProcessor::set_vsh_data(const bic_protocol::Chunk& record, BlockParameters parameters) {
  const u64 chunk = parameters[0], size = parameters[1];
  if (loads_at_start_) {
    log_error("%s : Add %s=0 boot-arg to load at runtime\n", __func__, "gxv_vsh_mode");
    return GXV_UNSUPPORTED;
  }
  if (chunk == 0 && size > sizeof(VshCalibration)) return GXV_INVALID;
  if (chunk != 0 || record.total == 0 || record.total > record.words.size()) return GXV_ERROR;
  const auto* const bytes = reinterpret_cast<const u8*>(record.words.data());
  return check_vsh_data({bytes, size}) == GXV_OK ? GXV_OK : GXV_UNSUPPORTED;
}

// --- The voltage ------------------------------------------------------------------------------------------------------

void VSHProcessor::set_vsh_value(u8 value) {
  record_.current = value;
  record_.history.fill(value);
  record_.state = VshRecord::kVersion << 1 | 1;
  send_vsh_value(value);
}

// Sends the voltage to the panel and to the host. The host must be notified by the thread that holds the gate, not by a
// worker: before the host answers, it may make a call that needs the gate, and the link serves this call on the thread
// that waits for the answer.
void VSHProcessor::send_vsh_value(u8 value) {
  constexpr u32 kLowest = 1, kHighest = 126;
  const u32 sent = std::clamp<u32>(value, kLowest, kHighest);
  log_error("VSH: Sending VSH value 0x%x\n", sent);
  display_.set_vsh_value(sent);
  const auto memory = HostServices::instance().get_memory_service();
  if (!memory) {
    log_error("could not get nvram service proxy\n");
    return;
  }
  const u32 is_stored = memory->set(kStoredVshValueKey, OSString::withCString(std::to_string(sent).c_str()));
  if (link_calls_allowed && !is_stored) log_error("error setting nvram property\n");
}

bool VSHProcessor::restore_vsh_value() {
  const std::vector<u8> stored = read_host_display_property(kStoredVshValueKey);
  if (stored.size() == 1) {
    display_.set_vsh_value(stored[0]);
    return true;
  }
  log_error("Unexpected size %zu for property %s", stored.size(), kStoredVshValueKey);
  return false;
}

void VSHProcessor::on_panel_found() {
  if (!read_host_display_property(kStoredVshValueKey).empty()) static_cast<void>(restore_vsh_value());
}

void VSHProcessor::restore_vsh_record(const VshRecord& record) {
  if (!record_.is_valid()) record_ = record;
  is_restored_ = true;
}

GXVStatus VSHProcessor::get_aot_record_a(VshReport& report) {
  if (!display_.is_panel_ready()) return GXV_UNSUPPORTED;
  report = {2, get_vsh_record()};
  return GXV_OK;
}

GXVStatus VSHProcessor::on_property_changed(RuntimeProperty, bool) {
  constexpr u32 kHighest = 255;
  if (requested_value_ > kHighest) return GXV_INVALID;
  log_error("VSH: setting value to %d\n", +requested_value_);
  set_vsh_value(static_cast<u8>(requested_value_));
  return GXV_OK;
}

}  // namespace GXV
