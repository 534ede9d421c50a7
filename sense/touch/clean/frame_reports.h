// Reports to the host at the end of each frame: contacts, either alone or combined with the controller's own report.
#pragma once
#include <span>

#include "sense/touch/clean/frames.h"

// The images of the last frame, before and after the frame kernel, which removes everything that was not caused by a
// finger.
extern struct CleanGlassImages {
  s16 measured[kCleanGlassNodeCount], cleaned[kCleanGlassNodeCount];
} last_images;

// The image that the host receives in the controller's report: the controller's own image, or one of CleanGlassImages
// instead.
enum ReportedImage : u8 { kControllerImage, kCleanedImage, kMeasuredImage };
extern ReportedImage shown_image;

void update_large_object_latch(const CleanFrame& frame);
u8 report_contacts(const CleanFrame& frame, u32 flags);  // returns the number of contacts
// May be called before or after the frame is processed.
void handle_controller_report(std::span<const u8> packet, u32 flags);
bool has_unsent_report();  // whether the last report found no room in the link to the host
// Sends the stored controller report without contacts, but with the image `shown_image` instead of the controller's. If
// the host has disabled images meanwhile, discards the report.
void report_image();
