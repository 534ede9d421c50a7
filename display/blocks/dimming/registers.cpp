#include "display/blocks/dimming/registers.h"

#include <algorithm>

#include "kernel/crash.h"

namespace GXV {
namespace {
constexpr struct {
  u32 offset, words;
} kRegisterBanks[] = {{0xB0004, 1},  {0xB0010, 2},   {0xB0028, 1}, {0xB0200, 4},
                      {0xB0300, 5},  {0xB0400, 225}, {0xB0C00, 7}, {0xB0D00, 129},
                      {0xB1100, 15}, {0xB1400, 129}, {0xB1800, 5}};

struct RegisterBits {
  u32 offset, first, last;
  constexpr u32 mask() const { return (~0u >> (31 - (last - first))) << first; }
};

// Calls `visit` for each field of a record, with the bits of its register. Unless `includes_missing_tables` is true,
// tables that the record marks as missing are skipped.
template <typename Record, typename Visit>
void for_all_fields(Record& record, bool includes_missing_tables, Visit visit) {
  constexpr u32 kControlRegister = CompensationRegisters::kControlRegister;
  const auto visit_table = [&](auto& fields, u32 offset, u32 bits) {
    for (auto& field : fields) {
      visit(field, RegisterBits{offset, 0, bits - 1});
      offset += sizeof(u32);
    }
  };
  visit(record.scale, RegisterBits{0xB0C00, 14, 31});
  visit(record.shift, RegisterBits{0xB0C00, 3, 7});
  visit(record.is_weighted, RegisterBits{0xB0C00, 2, 2});
  visit(record.mode, RegisterBits{0xB0C00, 0, 1});
  visit_table(record.weights, 0xB0C04, 16);
  visit_table(record.offsets, 0xB0C10, 16);
  visit_table(record.response, 0xB0D00, 16);
  visit_table(record.filter, 0xB1100, 16);
  visit(record.lowest_gain, RegisterBits{CompensationRegisters::kLowestGainRegister, 0, 15});
  visit(record.has_strength, RegisterBits{kControlRegister, 2, 2});
  visit(record.has_luma, RegisterBits{kControlRegister, 3, 3});
  visit(record.is_filtered, RegisterBits{kControlRegister, 4, 4});
  visit(record.is_smoothed, RegisterBits{kControlRegister, 6, 6});
  if (includes_missing_tables || record.has_luma) {
    visit_table(record.luma, CompensationRegisters::kLumaTableRegister, 18);
    visit(record.last_luma, RegisterBits{0xB0780, 0, 18});
  }
  if (includes_missing_tables || record.has_strength) {
    visit_table(record.strength, 0xB1400, 10);
    visit(record.last_strength, RegisterBits{0xB1600, 0, 10});
  }
}
}  // namespace

void CompensationRegisters::capture(const VelkoRegisterStream& stream) {
  std::span<u32> rest = words_;
  for (const auto& [offset, words] : kRegisterBanks) {
    stream.read(offset, rest.first(words));
    rest = rest.subspan(words);
  }
}

void CompensationRegisters::restore(VelkoRegisterStream& stream) const {
  std::span<const u32> rest = words_;
  for (const auto& [offset, words] : kRegisterBanks) {
    stream.write(offset, rest.first(words));
    rest = rest.subspan(words);
  }
}

u32& CompensationRegisters::operator[](u32 offset) {
  u32 first = 0;
  for (const auto& bank : kRegisterBanks) {
    if (offset >= bank.offset && offset < bank.offset + bank.words * sizeof(u32))
      return words_[first + (offset - bank.offset) / sizeof(u32)];
    first += bank.words;
  }
  KSQ_abort("%s: Illegal offset %X", __func__, offset);
}

void CompensationRegisters::apply_record(const PCCConfigRecord& record) {
  for_all_fields(record, false, [this](const auto& field, const RegisterBits& bits) {
    u32& word = (*this)[bits.offset];
    word = (word & ~bits.mask()) | (u32{field} << bits.first & bits.mask());
  });
  u32& lowest = (*this)[kLowestGainRegister];
  lowest = (lowest & 0xFFFF'0000) | std::max<u32>(record.lowest_gain, PCCConfigRecord::kUnityGain);
}

void CompensationRegisters::fill_record(PCCConfigRecord& record) {
  for_all_fields(record, true, [this]<typename Value>(Value& field, const RegisterBits& bits) {
    field = static_cast<Value>(((*this)[bits.offset] & bits.mask()) >> bits.first);
  });
  constexpr u32 kFilters = 0x30;  // bits that enable two kinds of filters
  record.is_filtered = ((*this)[kControlRegister] & kFilters) != 0;
}

}  // namespace GXV
