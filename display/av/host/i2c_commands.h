// Commands with which the host accesses the devices on a display's I2C bus. Any service that provides this access can
// use them.
#pragma once
#include "display/av/host/record.h"

template <typename Owner>
void read_i2c(Owner& owner, AVRecord& record) {
  const u32 length = record.get<u32>(2);
  const auto to = record.data(4, length);
  record.set(3, to.size() == length ? owner.readI2C(record.get<u32>(0), record.get<u32>(1), to)
                                    : IoStatus::bad_argument);
}

template <typename Owner>
void write_i2c(Owner& owner, AVRecord& record) {
  const u32 length = record.get<u32>(3);
  const auto from = record.data(4, length);
  record.set(0, from.size() == length ? owner.writeI2C(record.get<u32>(1), record.get<u32>(2), from)
                                      : IoStatus::bad_argument);
}
