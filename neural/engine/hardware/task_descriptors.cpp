#include "neural/engine/hardware/task_descriptors.h"

#include "kernel/memory/cache.h"
#include "neural/framework/objects/logger.h"

namespace {
constexpr u64 kShortHeaderSize = sizeof(DescriptorHeader);

constexpr u32 encode_register_group(u32 registers, u32 offset) { return (registers - 1) << 26 | offset; }
constexpr u32 kRegisterGroups[kDescriptorGroupCount] = {
    encode_register_group(11, 0),      encode_register_group(9, 0x4800),  encode_register_group(5, 0x8800),
    encode_register_group(9, 0xC800),  encode_register_group(5, 0x10800), encode_register_group(3, 0x18800),
    encode_register_group(3, 0x18880), encode_register_group(3, 0x18900), encode_register_group(3, 0x18980),
    encode_register_group(3, 0x18A00), encode_register_group(3, 0x18A80), encode_register_group(3, 0x18B00),
    encode_register_group(3, 0x18B80)};
static_assert(kRegisterGroups[0] == 0x2800'0000 && kRegisterGroups[5] == 0x0801'8800 &&
              kRegisterGroups[12] == 0x0801'8B80);
}  // namespace

bool read_header(const void* text, u64 size, qtx_TD_HEADER_t& header) {
  if (size < kShortHeaderSize) return false;
  header.extension = 0;
  std::memcpy(static_cast<void*>(&header), text, kShortHeaderSize);
  if (!header.flags.is_long) return true;
  if (size < sizeof header) return false;
  std::memcpy(&header.extension, static_cast<const u8*>(text) + kShortHeaderSize, sizeof header.extension);
  return true;
}

bool generate_descriptor(void* text, u64& size, const QTXRegs_t& image, const qtx_TD_HEADER_t& header,
                         u32 groups) {
  u8* to = static_cast<u8*>(text);
  u64 room = size;
  const auto put = [&](const void* from, u64 length) {
    if (room < length) return false;
    std::memcpy(to, from, length);
    to += length;
    room -= length;
    return true;
  };
  if (!put(&header, header.size())) return false;
  for (u32 i = 0; i < groups; ++i) {
    const RegisterGroup group{kRegisterGroups[i]};
    if (!put(&group.word, sizeof group.word) ||
        !put(&image.words[group.first], (group.others + 1) * sizeof(u32)))
      return false;
  }
  size -= room;
  return true;
}

CVrbTDDrvY59::CVrbTDDrvY59(Registers engine) : CDeviceDriver("VrbTDDrv", nullptr, engine) {
  ZQM_ASSERT_TEXT(!pInstance, "__null == pInstance");
  pInstance = this;
}

bool CVrbTDDrvY59::ParseTD(const void* text, u64 size, QTXRegs_t& image, qtx_TD_HEADER_t& header,
                           bool prints) const {
  if (!read_header(text, size, header)) return false;
  if (prints) CLogger::Print("td size %zu while usedSize %d\n", std::size_t{size}, header.size());
  for_each_register(text, size, header, [&](u32 index, u32 value) {
    image.words[index] = value;
    if (prints) CLogger::Print("reg addr 0x%x with value 0x%x\n", index * 4, value);
  });
  return true;
}

bool CVrbTDDrvY59::UpdateTDHdr(void* text, u64 size, const qtx_TD_HEADER_t& header, bool) const {
  qtx_TD_HEADER_t present;
  if (size < header.size() || !read_header(text, size, present)) return false;
  ZQM_ASSERT_TEXT(present.flags.is_long == header.flags.is_long,
                  "pCurTd->r.Hdr4.f.TDE == pInTd->r.Hdr4.f.TDE");
  std::memcpy(text, &header, header.size());
  KSQ_cache_clean(text, header.size());
  return true;
}

bool CVrbTDDrvY59::GenerateTD(void* text, u64& size, const QTXRegs_t& image,
                              const qtx_TD_HEADER_t& header) const {
  return generate_descriptor(text, size, image, header, kShortDescriptorGroupCount);
}

void CVrbTDDrvY59::Get_TD_Next_address_size(const void* text, u32, u32* address, u32* size,
                                            u32* field) const {
  DescriptorHeader header;
  std::memcpy(static_cast<void*>(&header), text, sizeof header);
  *address = header.next;
  *size = header.chain.word >> 16;
  *field = header.flags.next_field;
}

bool CVrbTDDrvY59::AssignNID(void* text, u64 size, u32 network) const {
  ZQM_ASSERT_TEXT(text && size >= kShortHeaderSize,
                  "__null != pTD && tdSize >= (sizeof(qtx_TD_HEADER_t) - 4)");
  ZQM_ASSERT_TEXT(network - 1 < 0xFF, "nid && nid < 0x100");
  static_cast<DescriptorHeader*>(text)->identity.network = network;
  KSQ_cache_clean(text, sizeof(u32));
  return true;
}

u32 CVrbTDDrvY59::GetNID(const void* text, u64 size) const {
  ZQM_ASSERT_TEXT(text && size >= kShortHeaderSize,
                  "__null != pTD && tdSize >= (sizeof(qtx_TD_HEADER_t) - 4)");
  const u32 network = static_cast<const DescriptorHeader*>(text)->identity.network;
  ZQM_ASSERT_TEXT(network, "ptd->r.Hdr0.f.NetID");
  return network;
}
