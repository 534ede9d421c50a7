// Between the sensor's interrupt handler and the thread that computes turns from its frames.
#pragma once
#include "sense/merva/frame.h"

bool merva_queue_start();
void merva_frame_enqueue(const merva_frame* frame, u32 count);  // one, whatever is said
void merva_frames_enqueue(const merva_frame* frames, u32 count);
void merva_queue_drain();  // and forget what was wrong

// Waits. False: there is no frame, but something is wrong with the sensor.
bool merva_queue_take(merva_frame& frame);
void merva_report_fault();  // from any context
