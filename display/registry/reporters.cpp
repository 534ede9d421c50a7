#include "display/registry/reporters.h"

#include <algorithm>

#include "display/library/log.h"
#include "kernel/host/io_reporting.h"

namespace {
constexpr u32 kReportCategory = 2;
}

// Registers a reporter and its values. The reporter must never be destroyed, because the host's requests read the
// values directly.
bool GXVSimpleReporter::init_simple(const char* name, std::span<const Channel> channels) {
  for (const Channel& channel : channels) {
    u32 status = GXV_NO_MEMORY;
    if (count_ < kMaxValues) {
      ReportedValue& place = values_[count_++] = {channel.id, 0};
      const KSQ_ioreport_channel record{channel.id, channel.name,   name, kReportCategory, kUnitCount,
                                        1,          kIoReportSimple};
      const auto read = [](void* value) { return static_cast<const ReportedValue*>(value)->value; };
      status = _ksq_ioreport_add_simple(&record, read, &place);
    }
    if (status == GXV_OK) continue;
    log_error("%s: IOSimpleReporterCustom::addChannel returned 0x%x\n", __func__, status);
    return false;
  }
  return true;
}

GXVStatus GXVSimpleReporter::report_simple_value(std::span<const ReportedValue> values) {
  if (values.empty()) {
    log_error("GXV %s: Bad Argument Passed\n", __func__);
    return GXV_INVALID;
  }
  const auto known = std::span(values_).first(count_);
  auto place = known.begin();
  // The values are usually in the same order as `known`, so each search continues behind the last match.
  for (const auto& [id, value] : values) {
    while (place != known.end() && place->id != id) ++place;
    if (place == known.end()) place = std::ranges::find(known, id, &ReportedValue::id);
    if (place == known.end()) return GXV_INVALID;
    place++->value = value;
  }
  return GXV_OK;
}

namespace GXV {
namespace {
constexpr GXVSimpleReporter::Channel kDisplayChannels[] = {
    {report_id("GEXPORED"), "red"},
    {report_id("GEXPOGRN"), "green"},
    {report_id("GEXPOBLC"), "blue"},
    {report_id("GEXPOFCC"), "frame_count"},
    {report_id("GEXPOAPL"), "apl"},
    {report_id("GEXPOAPS"), "apl_sum"},
    {report_id("GEXPOAPC"), "apl_count"},
    {report_id("GEXPOENG"), "power"},
    {report_id("GEXPOIST"), "instant_energy"},
    {report_id("GEXPOAZL"), "azl_accum"},
    {report_id("GEXPONIT"), "nits_accum"},
    {report_id("GEXPOBLU"), "bl_update_count"},
    {report_id("GEXPOBLF"), "bl_frame_count"},
};
constexpr GXVSimpleReporter::Channel kScanoutChannels[] = {
    {report_id("GEXPOPRC"), "prc"},
    {report_id("GEXPOPDC"), "pdc"},
    {report_id("GEXPOAMB"), "ambient"},
    {report_id("GEXPODUR"), "duration_exp"},
};

bool check(bool is_good, const char* what) {
  if (!is_good) log_error("GXV: UPReporterMgr::%s failed\n", what);
  return is_good;
}
}  // namespace

bool IntervalHistogram::init_hist(u64 id, const char* name) {
  const KSQ_ioreport_channel record{id,         "subframes",  name,          kReportCategory,
                                    kUnitCount, kBucketCount, kIoReportArray};
  const auto read = [](void* histogram, u32 bucket) {
    return (*static_cast<const IntervalHistogram*>(histogram))[bucket];
  };
  const KSQ_status status = _ksq_ioreport_add_array(&record, read, this);
  if (status == KSQ_ST_OK) return true;
  log_error("GXV: %s: KSQ_io_reporting_register_array_reporter failed with 0x%x\n", "initWith", status);
  log_error("GXV %s: can't allocate IOHistogramReporter\n", __func__);
  return false;
}

void IntervalHistogram::add_to_histogram(u64 time, u64 period) {
  if (last_) {
    const u64 periods = period ? (time - *last_ + period / 2) / period : 0;
    ++counts_[std::clamp<u64>(periods, 1, kBucketCount) - 1];
  }
  last_ = time;
}

bool UPReporterMgr::init() {
  return check(display.init_simple("display stats", kDisplayChannels), "init_simple for cdfd") &&
         check(scanout.init_simple("scanout stats", kScanoutChannels), "init_simple for scanout") &&
         check(swaps_.init_hist(report_id("GEXPOUSR"), "swap"), "init_hist for user") &&
         check(frames_.init_hist(report_id("GEXPOSWP"), "scanout"), "init_hist for scanout");
}

void UPReporterMgr::set_settings_frame_count(u64 count) {
  const GXVSimpleReporter::ReportedValue value{report_id("GEXPOAMB"), count};
  static_cast<void>(scanout.report_simple_value({&value, 1}));
}

// Registered reports continue to read the manager's memory, so the manager is never freed, even if its initialization
// fails.
std::unique_ptr<UPReporterMgr> UPReporterMgr::create(u64 frame_period) {
  std::unique_ptr<UPReporterMgr> manager(new UPReporterMgr(frame_period));
  if (manager->init()) return manager;
  log_error("GXV %s: failed to init UPReporterMgr\n", __func__);
  static_cast<void>(manager.release());
  return nullptr;
}

}  // namespace GXV
