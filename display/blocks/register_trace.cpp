#include "display/blocks/register_trace.h"

#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
constexpr const char* kTraceFilterBootArguments[] = {"gxv_piotr_f0", "gxv_piotr_f1", "gxv_piotr_f2",
                                                     "gxv_piotr_f3"};
constexpr const char* kTraceMaskBootArgumentNames[] = {"gxv_piotr_m0", "gxv_piotr_m1", "gxv_piotr_m2",
                                                       "gxv_piotr_m3"};
}  // namespace

template <typename Read>
bool RegisterTrace::read(Read read) {
  RegisterTrace found;
  bool is_found = read("gxv_piotr_ctl", &found.control, sizeof found.control);
  const auto read_all = [&](std::array<u64, 4>& figures, const char* for_all, const auto& names) {
    u64 figure = 0;
    if (read(for_all, &figure, sizeof figure)) {
      is_found = true;
      for (u64& each : figures) each |= figure;
    }
    for (u32 i = 0; i < figures.size(); ++i)
      if (read(names[i], &figure, sizeof figure)) {
        is_found = true;
        figures[i] |= figure;
      }
  };
  read_all(found.filters, "gxv_piotr_f_all", kTraceFilterBootArguments);
  read_all(found.masks, "gxv_piotr_m_all", kTraceMaskBootArgumentNames);
  if (is_found) *this = found;
  return is_found;
}

bool RegisterTrace::read_configuration(PipeServices& pipe) {
  return gxv_boot_args_available() && read([&](const char* name, void* out, u32 size) {
           return pipe.read_node_u32_array(name, {static_cast<u32*>(out), size / sizeof(u32)});
         });
}

bool RegisterTrace::read_boot_arguments() { return read(gxv_get_boot_arg); }

void RegisterTrace::log() const {
  log_error("%sCTRL: 0x%x\n", "\t", control);
  for (u32 i = 0; i < filters.size(); ++i)
    log_error("%sFILTER[%u]: 0x%llx\n", "\t", i, static_cast<unsigned long long>(filters[i]));
  for (u32 i = 0; i < masks.size(); ++i)
    log_error("%sMASK[%u]: 0x%llx\n", "\t", i, static_cast<unsigned long long>(masks[i]));
}

}  // namespace GXV
