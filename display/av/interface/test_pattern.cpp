// The video interface for the host. It can also show a test pattern, to test a display without the host.
#include "display/av/interface/video_client.h"
#include "display/av/interface/video_interface.h"
#include "display/platform/boot_args.h"
#include "kit/log.h"

bool PYXAVVideoInterface::handleStart() {
  initLinkData();
  setNumberProperty("PYXAVVideoInterfaceUserInterfaceSupported", 1);
  return PYXAVEPClient::createStaticClient(*this, make<PYXAVVideoInterfaceEPClient>(),
                                           "pyxav-video-interface-zorc", "pyxav-interface-ep", getUnit());
}

// Shows the test pattern if a boot argument requests it. Otherwise, registers the interface, so that other services can
// find and use it.
void PYXAVVideoInterface::register_itself() {
  u32 mode = 0;
  if (parse_boot_arg("pyxav_bist_mode", &mode, sizeof mode)) show_test_pattern(mode);
  if (!mode) registerService();
}

void PYXAVVideoInterface::show_test_pattern(u32 mode) {
  const auto complain = [this](const char* what) { AV_LOG(kAvError, "startBist", "%s", what); };
  if (!copyTimingElements().getCount()) {
    complain("No valid timing elements");
    return;
  }
  const PYXAVVideoTimingElement* best = nullptr;
  for (const auto& object : copyTimingElements()) {
    const auto* const timing = _ZLKDynamicCast<PYXAVVideoTimingElement>(object.get());
    if (timing && timing->isReal() && timing->score() > (best ? best->score() : 0)) best = timing;
  }
  if (!best) {
    complain("timing elements error");
    return;
  }
  if (!best->colorModes().getCount()) {
    complain("No valid color elements");
    return;
  }
  const auto* const colour = _ZLKDynamicCast<PYXAVVideoColorElement>(best->colorModes().getObject(0));
  if (!colour) {
    complain("No color element");
    return;
  }
  ignore(setTimingElement(best, kAvAllDirections));
  ignore(setColorElement(colour, kAvAllDirections));

  const u32 rate = best->preciseSyncRate(1);
  AV_LOG(kAvInfo, "startBist", "BIST: %d x %d %d.%dHz %s %d %s", best->active(0), best->active(1), rate >> 16,
         ((rate & 0xFFFF) * 100) >> 16, PYXAV::pixel_encoding_name(colour->pixelEncoding()), colour->depth(),
         best->isSplit() ? "split" : "");
  ignore(setLinkMode(getLocation() == kAvEmbedded ? kAvSlave : kAvMaster, kAvUpstream));
  ignore(setTestMode(mode, kAvUpstream));
  const struct {
    IoStatus (PYXAVAbstractVideoInterface::*run)(u32 direction);
    const char *failed, *done;
  } steps[] = {{&PYXAVVideoInterface::prepareLink, "Failed prepareLink %x", "prepared link"},
               {&PYXAVVideoInterface::startLink, "Failed startLink %x", "started link"},
               {&PYXAVVideoInterface::didStartLink, "Failed didStartLink %x", "Started BIST !!!"}};
  open(*this);
  for (const auto& [run, failed, done] : steps) {
    const IoStatus status = (this->*run)(kAvAllDirections);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    if (status != IoStatus::ok) {
      AV_LOG(kAvError, "startBist", failed, static_cast<u32>(status));
      return;
    }
#pragma GCC diagnostic pop
    zlk_log(kLogInfo, "%s", done);
  }
}

// While the interface shows its test pattern, it is its own client. So when it is terminated, it receives this message
// from itself, and then stops the link.
void PYXAVVideoInterface::message(u32 type, u64 argument, ZLKService& sender) {
  if (type != kProviderTerminating || &sender != this) {
    PYXAVAbstractVideoInterface::message(type, argument, sender);
    return;
  }
  for (const auto step : {&PYXAVVideoInterface::willStopLink, &PYXAVVideoInterface::stopLink})
    ignore((this->*step)(kAvAllDirections));
  close(*this);
}
