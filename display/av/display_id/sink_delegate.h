// Stores the content of a DisplayID in a sink, which collects all data about a display.
#pragma once
#include "display/av/display_id/parser.h"
#include "display/av/sink/sink.h"

// The parser calls these methods while it reads, in the order of the sections and blocks. The bool
// results steer it; the other methods only log or write to the sink. The object itself holds no
// state beyond the reference, so counters and sizes persist in the sink.
class SinkDelegate final : public DisplayID::Delegate {
 public:
  // Only the reference is kept, so the sink must outlive this object.
  explicit SinkDelegate(PYXAVSink& sink) : sink_(sink) {}

  void parserWillFixSectionLength(const DisplayID::Section& section, u32 length) override;
  // Returns is_valid unchanged, so a section with a wrong checksum is never parsed.
  bool parserDidReadSection(const DisplayID::Section& section, u8 expected_checksum, bool is_valid) override;
  bool parserShouldRereadSection(u32 offset, u32 errors, bool is_direct) override;
  void parserWillFixBlockLength(const DisplayID::Section&, const DisplayID::Block& block,
                                u32 length) override;
  bool parserDidReadBlock(const DisplayID::Section&, const DisplayID::Block& block) override;

  void parserDidParseTiming(const DisplayID::Section& section, const DisplayID::Timing& timing) override;
  void parserDidParseTimingCode(const DisplayID::Section& section, u32 code,
                                DisplayID::TimingCodeType type) override;
  void parserDidParseTimingFormula(const DisplayID::Section& section, u32 width, u32 height, u32 rate,
                                   bool is_preferred, bool is_fractional, u32 formula) override;
  void parserDidParseProductIdentificationDataBlock(const DisplayID::Section& section,
                                                    const DisplayID::Product& product) override;
  void parserDidParseDisplayParametersDataBlock(u32 width, u32 height) override;
  void parserDidParseContainerIDDataBlock(std::span<const u8, 16> uuid) override;
  void parserDidParseTiledDisplayTopologyDataBlock(const DisplayID::Block& block,
                                                   const DisplayID::Tile& tile) override;
  void parserDidParseCTADataBlock(const DisplayID::Block& block) override;
  void parserDidParseVendorSpecificDataBlock(const DisplayID::Block& block) override;
  void parserDidParseBacklight(const DisplayID::Backlight& backlight) override;

 private:
  // They differ by one because later scores subtract a counter that already includes the timing:
  // 4000 - 1 is 3999 again.
  static constexpr u32 kFirstTimingScore = 3999, kLaterTimingScore = 4000;

  // Logs the timing and adds it to the sink; `kind` appears only in the log.
  void add(const char* kind, const Ref<PYXAVVideoTimingElement>& timing);

  PYXAVSink& sink_;
};
