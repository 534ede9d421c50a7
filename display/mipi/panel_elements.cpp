// Describes the panel to the host: size and frame rate of its pictures.
#include "display/av/base/dictionary.h"
#include "display/mipi/panel_service.h"
#include "kit/log.h"

namespace {
constexpr u32 kNoColourStandard = 0, kNormalTimingScore = 100, kLowPowerTimingScore = 1;

TimingRecord timing_record(const DisplayTiming& timing) {
  const auto total = [](const TimingAxis& axis) {
    return axis.active + axis.sync_width + axis.back_porch + axis.front_porch;
  };
  TimingRecord record{};
  auto& [columns, rows] = record.axes;
  columns = {.active = timing.columns,
             .sync_width = timing.sync,
             .back_porch = timing.back_porch,
             .front_porch = timing.front_porch};
  columns.total = total(columns);
  columns.rate = (timing.pixel_clock / columns.total) << 16;  // lines per second; see TimingAxis::rate
  rows = {.active = timing.rows,
          .sync_width = timing.rows_sync,
          .back_porch = timing.rows_back_porch,
          .front_porch = timing.rows_front_porch};
  rows.total = total(rows);
  rows.rate = timing.refresh_rate << 16;
  record.pixel_clock = timing.pixel_clock;
  return record;
}

Ref<ZLKArray> make_colour_elements(bool has_own_format) {
  constexpr u32 kOwnFormat = 13, kDefaultColorimetry = 16;
  const ColourRecord record{.depth = 8,
                            .encoding = has_own_format ? kOwnFormat : 0,
                            .range = 0,
                            .colorimetry = kDefaultColorimetry,
                            .transfer_function = 0,
                            .flags = 0};
  const auto colours = ZLKArray::create();
  colours->setObject(PYXAVVideoColorElement::createColorElement(record, kNoColourStandard));
  return colours;
}
}  // namespace

bool VelkoPYXMIPIPanel::handleAddInterfaces() {
  const auto colours = make_colour_elements(mipi_device().hasPixelFormatOverride());
  const auto timings = ZLKArray::create();
  const auto add = [&](PanelLink::Mode mode, u32 score) {
    const auto element =
        PYXAVVideoTimingElement::initWithData(timing_record(mipi_device().getDisplayTiming(mode)));
    ZLK_ASSERT(element, "timingElement", "Missing display timing data.");
    element->set_id(mode);
    element->set_score(score);
    element->setColorModes(*colours);
    timings->setObject(element);
  };
  add(PanelLink::kNormal, kNormalTimingScore);
  if (mipi_device().supportsLPM()) add(PanelLink::kLowPower, kLowPowerTimingScore);
  setPropertyByName("TimingElements", timings);

  const auto transport = ZLKDictionary::create(), attributes = ZLKDictionary::create();
  PYXAV::setDictionaryString(transport.get(), "Upstream", "MIPI");
  attributes->setObject("Transport", transport);
  const auto sources = ZLKArray::create();
  sources->setObject(ZLKString::withCStringNoCopy("Upstream"));
  attributes->setObject("SourceSupport", sources);
  for (const char* const key : {"BoundsSupport", "ColorDitherRemovalSupport", "HardwareMirrorSupport"})
    attributes->setObject(key, ZLKFalse());
  attributes->setObject("DisplayAttributes", ZLKDictionary::create());
  attributes->setObject("ColorElements", colours);
  attributes->setObject("TimingElements", timings);
  return addInterface(createVideoInterface(), attributes) == IoStatus::ok;
}
