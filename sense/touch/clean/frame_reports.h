// What the host hears at the end of each frame: contacts, by themselves or together with the controller's own report.
#pragma once
#include <span>

#include "sense/touch/clean/frames.h"

// Of the last frame, before and after the network.
extern struct CleanImages { s16 measured[kCleanNodes], cleaned[kCleanNodes]; } last_images;

// What the host finds in the controller's report.
enum ShownImage : u8 { kOwnImage, kCleanedImage, kMeasuredImage };
extern ShownImage shown_image;

void update_latch(const CleanFrame& frame);
u8 report_contacts(const CleanFrame& frame, u32 flags);              // returns their number
void take_controller_report(std::span<const u8> packet, u32 flags);  // before or after its frame
bool owes_report();                                                  // the last one has found no room
void report_image();                                                 // without contacts, if one waits
