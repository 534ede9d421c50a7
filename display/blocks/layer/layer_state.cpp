// Reads the state of a layer pipe from the hardware.
#include <numeric>

#include "display/blocks/layer/layer_pipe.h"
#include "display/blocks/layer/register_map.h"

namespace GXV {
using namespace layer_pipe;

u32 UPBlock_GenPipe_v2::read_status() { return registers_.read<FrameCounter>().word; }

bool UPBlock_GenPipe_v2::is_enabled() const { return registers_.read<LayerControl>().enabled; }

bool UPBlock_GenPipe_v2::get_programmed_size(u32* width, u32* height) const {
  const DestinationSize size = is_enabled() ? registers_.read<DestinationSize>() : DestinationSize();
  *width = size.high;
  *height = size.low;
  return size.word != 0;
}

bool UPBlock_GenPipe_v2::check_decompression_failure(bool clear) {
  const auto status = registers_.read<DecompressionStatus>();
  const bool has_failed = status.word & 1;
  if (has_failed && clear) stream.writeDirect(status, registers_.base);
  return has_failed;
}

bool UPBlock_GenPipe_v2::max_planes(u32* planes) {
  if (planes) *planes = 2;
  return planes;
}

void UPBlock_GenPipe_v2::program_output_matrix() {
  if (!programmed_.surface) return;
  colours_.invalidate_output_matrix();
  colours_.program_output_matrix(registers_, *programmed_.surface);
  colours_.invalidate_output_matrix();
}

void UPBlock_GenPipe_v2::get_limits(u32* words, u32* runs) {
  *words = 15;
  *runs = 3;
}

void UPBlock_GenPipe_v2::accumulate_stats(std::span<const float, 129> record, float* first, float* second,
                                          bool accumulate) {
  const auto sum = [](std::span<const float> figures) {
    return std::accumulate(figures.begin(), figures.end(), 0.0f);
  };
  *first = (accumulate ? *first : 0) + sum(record.last<4>());
  *second = (accumulate ? *second : 0) + sum(record.subspan<121, 4>());
}

bool UPBlock_GenPipe_v2::read_boot_surface(BootSurface* surface) const {
  constexpr struct {
    u32 element_size, definition;
    bool is_reordered, has_two_planes;
    u32 format;
  } kFormats[] = {{1, 1, false, false, 'BGRA'},
                  {1, 0, false, false, 'w30r'},
                  {2, 0, false, false, 'k62c'},
                  {3, 0, false, true, 'b3a8'},
                  {1, 1, true, false, 'ARGB'}};
  constexpr u32 kFirstSelector = 3;
  if (!is_enabled()) return false;
  const auto word = registers_.read<LayerFormat>();
  for (const auto& [element_size, definition, is_reordered, has_two_planes, format] : kFormats) {
    if (word.element_size != element_size || word.definition != definition ||
        ((word.selectors & kFirstSelector) != 0) != is_reordered || word.has_two_planes != has_two_planes)
      continue;
    surface->format = format;
    stream.read(PlaneStartAddress::offset + registers_.base, surface->addresses);
    stream.read(BytesPerRow::offset + registers_.base, surface->bytes_per_row);
    return true;
  }
  return false;
}

}  // namespace GXV
