// The queue between the sensor's interrupt handler and the thread that detects turns in its frames.
#pragma once
#include "sense/merva/frame.h"

bool merva_start_frame_queue();
void merva_frame_enqueue(const merva_frame* frame, u32 count);  // adds one frame; `count` is ignored
void merva_frames_enqueue(const merva_frame* frames, u32 count);
void merva_queue_drain();  // discards all frames, and clears the fault

// Waits for a frame. Returns false if the sensor has reported a fault instead.
bool merva_queue_pop(merva_frame& frame);
void merva_report_fault();  // may be called in any context
