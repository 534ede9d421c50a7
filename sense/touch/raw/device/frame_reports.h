// Reports to the host at the end of each frame: contacts, images for developers, and gestures.
#pragma once
#include "sense/touch/device/settings.h"
#include "sense/touch/raw/glass/glass_images.h"

struct FrameToReport {
  const RawFrame& frame;
  std::span<const u8> packet;
  const GlassImages::ProcessingResult& changes;
  TouchMode mode;
  u32 flags;  // flags with which the reports are sent
};
void tulvo_frame_report_send(const FrameToReport& frame);
