#include "display/blocks/layer_pipe.h"

namespace GXV {
namespace {
union LayerControl {
  static constexpr u32 offset = 0x50004;
  u32 word = 0;
  Bit32<31> enabled;
};
union FormatWord {
  static constexpr u32 offset = 0x5001C;
  u32 word = 0;
  Bit32<2> is_turned;
  Field32<13, 20> selectors;  // two bits for each component
  Field32<21, 22> is_rgb;
  Field32<24, 25> element_size;
  Field32<26, 27> definition;
};
constexpr u32 kOwnOrder = 0xE4;  // components 0, 1, 2, 3

using PlaneStart = FigureRegister<0x50030>;
using PlaneEnd = FigureRegister<0x50040>;
using BytesPerRow = FigureRegister<0x50060>;
using SourceOrigin = PairRegister<0x50068>;  // x, y; also below
using SourceSize = PairRegister<0x50070>;
using DestinationOrigin = PairRegister<0x5007C>;
using DestinationSize = PairRegister<0x50080>;
using HorizontalStep =
    FigureRegister<0x500C0>;  // of the source for each pixel of the destination, 20 fraction bits
using VerticalStep = FigureRegister<0x500D8>;
using ColourPath = FigureRegister<0x500E0>;
constexpr u32 kColourPathBypassed = 1;

// Second copies of some registers
using ControlMirror = FigureRegister<0x51004>;
using FormatMirror = FigureRegister<0x51008>;
using StartMirror = FigureRegister<0x5100C>;
using EndMirror = FigureRegister<0x51014>;

constexpr u32 step(u32 source, u32 destination) {
  return destination ? static_cast<u32>(((u64{source} << 21) / destination + 1) / 2) & ~0xFu : 0;
}

u32 selectors_of(const PixelFormatDescriptor& format) {
  if (!format.selectors) return kOwnOrder;
  u32 packed = 0;
  for (u32 i = 0; i < 4; ++i) packed |= (format.selectors >> 8 * i & 3) << 2 * i;
  return packed;
}
}  // namespace

void UPBlock_GenPipe_v2::program_layer(const Layer* layer) {
  const PixelFormatDescriptor* const format =
      layer && layer->is_shown() ? getPixelFormatDescriptor(layer->surface->format) : nullptr;
  LayerControl control;
  control.enabled = format != nullptr;
  if (format) {
    figure_pix_fmt(*layer, *format);
    figure_pix_size(*layer);
    program_scaling(*layer);
    write(ColourPath{kColourPathBypassed});
  }
  write_twice<ControlMirror>(control);
}

void UPBlock_GenPipe_v2::figure_pix_fmt(const Layer& layer, const PixelFormatDescriptor& format) {
  constexpr u32 kSizes[] = {0, 0, 0, 0, 1, 3, 0, 0, 2};  // by bytes per pixel
  FormatWord word;
  word.is_turned = layer.rotation == 1 || layer.rotation == 3;
  word.selectors = selectors_of(format);
  word.is_rgb = format.is_rgb() ? 3 : 0;
  word.element_size = kSizes[format.size];
  word.definition = format.size == 2 ? 2 : format.layout == 2;
  write_twice<FormatMirror>(word);
}

void UPBlock_GenPipe_v2::figure_pix_size(const Layer& layer) {
  const Surface& surface = *layer.surface;
  const u32 start = static_cast<u32>(layer.address) + surface.offset;
  write(BytesPerRow{surface.bytes_per_row});
  write_twice<StartMirror>(PlaneStart{start & ~0x3Fu});
  write_twice<EndMirror>(PlaneEnd{(start + surface.size) & ~0x3Fu});
}

void UPBlock_GenPipe_v2::program_scaling(const Layer& layer) {
  const Rectangle &source = layer.source, &destination = layer.destination;
  write(SourceOrigin(source.x, source.y));
  write(SourceSize(source.width, source.height));
  write(DestinationOrigin(destination.x, destination.y));
  write(DestinationSize(destination.width, destination.height));
  write(HorizontalStep{step(source.width, destination.width)});
  write(VerticalStep{step(source.height, destination.height)});
}

}  // namespace GXV
