// The sequencer's channels that fetch the sensor's frames: one is started by the chip's signal, and one uses a timer to
// wake the chip for four frames in quick succession.
#pragma once
#include "kernel/drivers/scm/sequencer.h"
#include "sense/merva/frame.h"

constexpr u32 kMervaBatchSize = 4;

bool merva_start_frame_channels();
void merva_open_frame_channels(bool in_batches, scm_handler done);
void merva_start_batches();  // starts the timer; call last, since the chip must be set up when it wakes
void merva_close_frame_channels();

// Called by the interrupt handler. These functions return the received frames, and prepare the channels for the next
// ones.
void merva_pop_frame(merva_frame& frame);
void merva_pop_frame_batch(merva_frame (&frames)[kMervaBatchSize]);
void merva_prepare_frame_batch(bool immediately);

// Sets a command that is sent to the chip whenever a frame is fetched. Command 0 removes it.
void merva_send_with_frame(u16 command, u16 value);
