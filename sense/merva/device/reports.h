// Reports of the crown's device to the host and to the always-on processor.
#pragma once
#include "sense/merva/protocol.h"

bool merva_hold_active();  // returns whether the crown is held, which a pin reports
merva_report_header merva_header(MervaReport report, u16 sequence, u32 length);
// Returns whether the report was sent; counts failures.
bool merva_send(const void* report, u32 length, u32 flags);

void merva_detent_send(s16 steps, u32 duration);
void merva_report_detent(s16 steps, u32 duration);

void merva_orientation_update(s8 steps, u16 milliseconds);
void merva_orientation_report_send();  // sends the values of the last merva_orientation_update()

// Records of each frame, for debugging.
extern u16 merva_frame_number;
void merva_angle_record(u16 angle, u16 rate, u16 exposure);
void merva_record_image(const merva_frame& frame, u16 exposure);
void merva_discard_angles();
void merva_discard_images();
void merva_reset_report_records();  // discards the collected records, and restarts their numbering
