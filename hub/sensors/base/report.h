// A sample in the format that the clients receive, on its way from the chip to the clients.
#pragma once
#include <algorithm>
#include <array>

#include "hub/framework/log.h"
#include "hub/framework/services/reports.h"
#include "hub/sensors/samples.h"

struct [[gnu::packed]] SensorReport {
  static constexpr u32 kMaxSize = sizeof(HMX_motion_sample);

  SensorReport() = default;
  explicit SensorReport(const HMX_report& report) : header(report.header) {
    std::ranges::copy(report.payload.first(std::min<u64>(report.payload.size(), kMaxSize)), bytes.begin());
  }
  explicit SensorReport(Bytes whole) {
    std::memcpy(this, whole.data(), std::min(whole.size(), sizeof *this));
  }
  template <typename Sample>
  SensorReport(u16 type, u64 time, u32 number, const Sample& sample)
      : header(HMX_report_header_init(type, sizeof sample, PacketCategory::report, static_cast<u16>(number),
                                      time)) {
    set(sample);
  }

  template <typename Sample>
  Sample as() const {
    return Reader(bytes).read<Sample>();
  }
  template <typename Sample>
  void set(const Sample& sample) {
    static_assert(sizeof sample <= kMaxSize);
    std::memcpy(bytes.data(), &sample, sizeof sample);
  }
  Bytes payload() const { return std::span(bytes).first(header.size); }
  Bytes all_bytes() const { return std::as_bytes(std::span(this, 1)).first(sizeof header + header.size); }

  HMX_report_header header{};
  std::array<std::byte, kMaxSize> bytes{};
};
static_assert(sizeof(SensorReport) == 46);

// A report with additional data after its payload. The image stops if the report is too long.
struct ReportWithExtraData {
  ReportWithExtraData(const SensorReport& report, Bytes extra_data) : header(report.header) {
    header.size += static_cast<u32>(extra_data.size());
    if (header.size > bytes.size()) HMX_assert_fail(header.size);
    std::ranges::copy(extra_data, std::ranges::copy(report.payload(), bytes.begin()).out);
  }
  Bytes payload() const { return std::span(bytes).first(header.size); }

  HMX_report_header header;
  std::array<std::byte, 232> bytes;
};
