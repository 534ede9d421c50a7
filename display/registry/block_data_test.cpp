#include "display/registry/block_data.h"

#include <gtest/gtest.h>

namespace {
struct Record {
  u32 figure;
  u8 flag;
};

struct Owner {
  GXVStatus get(Record& record, GXV::BlockParameters parameters) {
    record = {figure + static_cast<u32>(parameters[0]), 1};
    return GXV_OK;
  }
  GXVStatus set(const Record& record) {
    if (record.flag > 1) return GXV_ERROR;
    figure = record.figure;
    return GXV_OK;
  }
  u32 figure = 5;
};

TEST(BlockData, ChecksSizeAndParametersBeforeCallingAHandler) {
  GXV::GXVBlockManager manager;
  Owner owner, late;
  manager.add<&Owner::get>(7, owner, {1, 2});
  manager.add<nullptr, &Owner::set>(8, owner);
  // Has no effect: type 7 already has a handler, although that handler cannot write the record.
  manager.add<&Owner::get, &Owner::set>(7, late, {0, 2});
  alignas(Record) u8 bytes[sizeof(Record) + 1]{};
  const std::span<u8> record(bytes, sizeof(Record));
  const u64 parameters[] = {100, 0, 0};

  EXPECT_EQ(manager.get_block_data(7, std::span(parameters, 1), record), GXV_OK);
  EXPECT_EQ(bytes[0], 105);
  EXPECT_EQ(manager.get_block_data(7, {}, record), GXV_INVALID);
  EXPECT_EQ(manager.get_block_data(7, parameters, record), GXV_INVALID);
  EXPECT_EQ(manager.get_block_data(7, std::span(parameters, 1), bytes), GXV_INVALID);
  EXPECT_EQ(manager.set_block_data(7, std::span(parameters, 1), record), GXV_UNSUPPORTED);
  EXPECT_EQ(manager.get_block_data(9, {}, record), GXV_UNSUPPORTED);
  bytes[4] = 2;
  EXPECT_EQ(manager.set_block_data(8, {}, record), GXV_ERROR);
  bytes[4] = 1;
  EXPECT_EQ(manager.set_block_data(8, {}, record), GXV_OK);
  EXPECT_EQ(owner.figure, 105u);
}
}  // namespace
