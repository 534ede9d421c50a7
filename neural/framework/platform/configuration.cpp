// Reports about the firmware's configuration, including the settings that the host has sent.
#include <algorithm>
#include <cstdio>
#include <iterator>

#include "kernel/image/link.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/platform/platform.h"
#include "neural/framework/memory/heap.h"
#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/objects/text.h"
#include "neural/framework/platform/build_information.h"
#include "neural/framework/platform/platform_environment.h"
#include "neural/protocol/commands.h"

namespace {
constexpr std::size_t kSystemClockFrequency = 24'000'000;

void print_size(PrintFunction out, std::size_t size) {
  out("                  size : %zu [%#08x] [%zu.%zu MB]\n", size, static_cast<u32>(size), size >> 20,
      size % (1 << 20) * 10 >> 20);
}
void print_region(PrintFunction out, const char* format, u64 base, u64 size) {
  out(format, reinterpret_cast<void*>(base));
  print_size(out, size);
}
void print_memory_usage(PrintFunction out, const char* free_format, const char* used_format, std::size_t used,
                        std::size_t size) {
  out(free_format, size - used, static_cast<u32>(size - used));
  out(used_format, used, static_cast<u32>(used));
}

template <typename... Texts>
u64 format_text(char* to, u64 size, const char* format, Texts... texts) {
  const auto length = static_cast<u64>(std::snprintf(to, size, format, texts...));
  if (length < size) return length;
  if (size) *to = 0;
  return 0;
}
}  // namespace

u64 CPlatformEnvironment::LinkTime(char* text, u64 size) {
  return format_text(text, size, "%s - %s", GetLinkDate(), GetLinkTime());
}
u64 CPlatformEnvironment::ToolChainName(char* text, u64 size) {
  return format_text(text, size, "%s", GetToolchainName());
}
u64 CPlatformEnvironment::ToolChainVersion(char* text, u64 size) {
  return format_text(text, size, "%s", GetToolchainVersion());
}
u64 CPlatformEnvironment::Release(char* text, u64 size) {
  return format_text(text, size, "%s", GetRelease());
}

int CPlatformEnvironment::ChipMinorRev() const {
  // Index of the boot argument that may contain the chip's revision: if its bit 0 is set, the revision is in bits 24 to
  // 31.
  constexpr u32 kArgument = 32;
  constexpr struct {
    u32 chip;
    int minor;
  } kRevisions[] = {{0x00, 0}, {0x01, 1}, {0x10, 3}, {0x11, 4}, {0x20, 6}, {0x21, 7}};
  int known = -1;
  if (u32 chip; KSQ_platform_get_chip_revision(&chip) == KSQ_ST_OK)
    for (const auto& revision : kRevisions)
      if (revision.chip == chip) known = revision.minor;

  u32 argument;
  if (BootArg(kArgument, &argument) != 0 || !(argument & 1)) return known;
  const int given = static_cast<int>(argument >> 24);
  if (known < 0) return given;
  if (known != given)
    CLogger::Print("WARNING!! Ignix chip minor rev %d is different to boot-args chip minor rev %d\n", known,
                   given);
  return known;
}

void CPlatformEnvironment::print_boot_arguments(PrintFunction out) const {
  constexpr u32 kPerLine = 6;
  out("  Boot arguments entries : %zu\n", std::size_t{host_.argument_count});
  u32 i = 0;
  for (const u32* word = arguments_.data(); i + kPerLine <= host_.argument_count;
       i += kPerLine, word += kPerLine)
    out("    %04zu: %#08x %#08x %#08x %#08x %#08x %#08x\n", std::size_t{i}, word[0], word[1], word[2],
        word[3], word[4], word[5]);
  if (i == host_.argument_count) return;
  FormattedText<kTextSize> rest;
  rest.add("    %04zu:", std::size_t{i});
  for (; i < host_.argument_count; ++i) rest.add(" %#0x", arguments_[i]);
  out("%s\n", static_cast<const char*>(rest));
}

void CPlatformEnvironment::print_memory_regions(PrintFunction out) const {
  print_region(out, "  Main memory :   base : %p\n", link_symbol_value(__ksq_heap_start), sys_shared_base);
  if (host_.extra_heap_size)
    print_region(out, "  Extra heap :    base : %p\n", host_.extra_heap, host_.extra_heap_size);
  print_region(out, "  Shared memory : base : %p \n", sys_shared_base, sys_shared_size);

  const u64 text = link_symbol_value(__ksq_text_end) - link_symbol_value(__ksq_image_start),
            data = link_symbol_value(__ksq_data_end) - link_symbol_value(__ksq_data_start),
            zeros = link_symbol_value(__ksq_zerofill_end) - link_symbol_value(__ksq_zerofill_start);
  out("  TEXT : %zu [%#x] - text %zu, cstring  %zu, const %zu\n", std::size_t{text}, static_cast<u32>(text),
      std::size_t{link_symbol_value(__ksq_text_size)}, std::size_t{0},
      std::size_t{link_symbol_value(__ksq_const_size)});
  out("  DATA : %zu [%#x] - data %zu, bss %zu, common %zu, noinit %zu\n", std::size_t{data},
      static_cast<u32>(data), std::size_t{link_symbol_value(__ksq_data_size)}, std::size_t{zeros},
      std::size_t{0}, std::size_t{data - zeros - link_symbol_value(__ksq_data_size)});

  print_memory_usage(out, "  Initial heap free space : %zu [%#08x]\n",
                     "  Initial heap allocated space : %zu [%#08x]\n", InitialHeapUsed(), InitialHeapSize());
  print_memory_usage(out, "  Current extra heap free space : %zu [%#08x]\n",
                     "  Current extra heap allocated space : %zu [%#08x]\n", CurrExtraHeapUsed(),
                     CurrExtraHeapSize());
}

void CPlatformEnvironment::LocalInfo(PrintFunction out) const {
  constexpr const char* kRevisions[] = {"A0", "A1", "A2", "B0", "B1", "B2"};
  const auto revision = static_cast<u32>(ChipMinorRev());
  out("  Restart count : %d\n", 0);
  out("  Platform : mode = %s, ID = %#08x, HW = %08x.%08x\n", "TARGET", host_.platform, 0, 0);
  out("  Chip minor version: %s\n", revision < std::size(kRevisions) ? kRevisions[revision] : "invalid");
  out("  System Clock : %zu Hz\n", kSystemClockFrequency);
  const std::size_t line = KSQ_cache_get_line_size();
  out("  Data Cache Line Size: %zu [%#zx]\n", line, line);
  out("  Instruction Cache Line Size: %zu \n", std::size_t{KSQ_cache_get_instruction_line_size()});
  out("  MMU Page Size: %zu bytes\n", std::size_t{kPageSize});
  print_boot_arguments(out);
  print_memory_regions(out);

  out("  Disclaimer : %s\n", GetDisclaimer());
  out("  Application : %s [%s]\n", GetApplication(), GetCompileMode());
  out("  Linked on : %s - %s\n", GetLinkDate(), GetLinkTime());
  out("  Release : %s\n", GetRelease());
  out("  Device : %s\n", GetDeviceName());
  const char *name, *version;
  for (u32 i = 0; GetRepositoryInfo(i, &name, &version) == 0; ++i) out("  %s : %s\n", name, version);
  out("  Tool-chain : %s - %s [%s]\n", GetToolchainName(), GetToolchainVersion(), GetToolchainType());
  out("  QtxIpcVersion : Major 0x%x, Minor 0x%x\n", kProgramInterfaceMajorVersion,
      kProgramInterfaceMinorVersion);
}

void CPlatformEnvironment::Configuration(PrintFunction out, bool is_delimited) const {
  if (!out) return;
  if (is_delimited) StringDelimiter(out, name());
  LocalInfo(out);
  if (is_delimited) StringDelimiter(out, nullptr);
}

void CPlatformEnvironment::Info(PrintFunction out) const {
  CObject::Info(out);
  LocalInfo(out);
}
