// Reads and writes task descriptors, completely or in part. A register image contains the engine's registers by offset.
#pragma once
#include <array>
#include <cstring>

#include "neural/engine/hardware/device_driver.h"
#include "neural/protocol/task_descriptor.h"

struct QTXRegs_t {
  static constexpr u32 kWordCount = 0xC'0000;
  u32 words[kWordCount];
};

// Reads the header of a descriptor of `size` bytes. Returns false if the header does not fit.
bool read_header(const void* text, u64 size, qtx_TD_HEADER_t& header);

// Calls `visit(index, at)` for each register that a descriptor sets. `index` is the register's index in QTXRegs_t, `at`
// the offset of its value in the descriptor.
template <typename ReadWord, typename Visitor>
void for_each_register_position(ReadWord word_at, u64 size, const qtx_TD_HEADER_t& header, Visitor visit) {
  for (u64 at = header.size(); at + sizeof(u32) <= size;) {
    const RegisterGroup group{word_at(at)};
    at += sizeof(u32);
    for (u32 i = 0; i <= group.others && at + sizeof(u32) <= size; ++i, at += sizeof(u32))
      if (group.first + i < QTXRegs_t::kWordCount) visit(group.first + i, at);
  }
}

// Calls `visit(index, value)` for each register that a descriptor sets.
template <typename Visitor>
void for_each_register(const void* text, u64 size, const qtx_TD_HEADER_t& header, Visitor visit) {
  const auto word_at = [words = static_cast<const u8*>(text)](u64 at) {
    u32 word;
    std::memcpy(&word, words + at, sizeof word);
    return word;
  };
  for_each_register_position(word_at, size, header, [&](u32 index, u64 at) { visit(index, word_at(at)); });
}

// The number of register groups in a descriptor: CVrbTMDrvY59 generates the long format, CVrbTDDrvY59 the short one.
constexpr u32 kDescriptorGroupCount = 13, kShortDescriptorGroupCount = 7;
bool generate_descriptor(void* text, u64& size, const QTXRegs_t& image, const qtx_TD_HEADER_t& header,
                         u32 groups);

class CVrbTDDrvY59 : public CDeviceDriver {
 public:
  static inline CVrbTDDrvY59* pInstance = nullptr;

  explicit CVrbTDDrvY59(Registers engine);
  ~CVrbTDDrvY59() override { pInstance = nullptr; }

  // Returns false if the size is invalid.
  bool ParseTD(const void* text, u64 size, QTXRegs_t& image, qtx_TD_HEADER_t& header, bool prints) const;
  bool UpdateTDHdr(void* text, u64 size, const qtx_TD_HEADER_t& header, bool prints) const;
  // `size` contains the available room, and receives the number of bytes written.
  bool GenerateTD(void* text, u64& size, const QTXRegs_t& image, const qtx_TD_HEADER_t& header) const;
  void Get_TD_Next_address_size(const void* text, u32, u32* address, u32* size, u32* field) const;
  void PrintTD(const qtx_TD_HEADER_t&, const QTXRegs_t&, const char*) const {}

  // Only the first descriptor of a network contains the network's number.
  bool AssignNID(void* text, u64 size, u32 network) const;
  u32 GetNID(const void* text, u64 size) const;
};
