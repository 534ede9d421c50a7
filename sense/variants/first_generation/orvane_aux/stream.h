// From the frames of the auxiliary front end to the records and reports that the host gets, on the thread "kls".
#pragma once
#include "sense/variants/first_generation/orvane_aux/frame.h"

struct AuxStream {
  u8 selection;  // of the source, 0 to 3
  u8 rate;       // in the table
};
extern AuxStream orvane_aux_stream;

bool kelsund_stream_start();
bool orvane_aux_dev_call(u32 on);  // whether frames come
void orvane_aux_forget_errors();

void kelsund_record_client(const kelsund_record& record);
