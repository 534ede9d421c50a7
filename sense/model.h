// The device models that the sensing firmware is built for, and what sets their images apart besides the modules that
// each is made of.
#pragma once
#include "common/types.h"

#ifndef SENSE_MODEL
#define SENSE_MODEL 72
#endif

struct SensingModel {
  u32 number;
  u32 generation;
  bool coprocessor_link = false;  // there is a second sensing coprocessor
  bool touch_processing = false;  // otherwise the host gets what the touch controller says
  bool frame_kernel = false;      // cleans touch frames before anybody looks for contacts
};

constexpr SensingModel kSensingModels[] = {
    {.number = 72, .generation = 1, .coprocessor_link = true, .touch_processing = true},
    {.number = 73, .generation = 1, .coprocessor_link = true, .touch_processing = true, .frame_kernel = true},
    {.number = 74, .generation = 2, .coprocessor_link = true, .touch_processing = true},
    {.number = 75, .generation = 2, .touch_processing = true},
    {.number = 76, .generation = 2, .coprocessor_link = true},
};
constexpr SensingModel kModel = kSensingModels[SENSE_MODEL - 72];
static_assert(kModel.number == SENSE_MODEL);
