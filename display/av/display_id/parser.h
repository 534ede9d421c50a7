// Reads and verifies the sections of a DisplayID, and passes the content of their blocks to a delegate.
#pragma once
#include <array>
#include <span>

#include "common/io_status.h"
#include "common/types.h"

namespace DisplayID {

class DataSource {
 public:
  virtual IoStatus read(u32 offset, std::span<u8> to) = 0;
  // Returns whether the DisplayID has an I2C address of its own. Damaged sections are then read again fewer times than
  // at the EDID's address, because errors are rarer.
  virtual bool isDirect() const = 0;

 protected:
  ~DataSource() = default;
};

struct Section {
  static constexpr u32 kHeaderSize = 4, kMaxSize = 251;

  std::array<u8, kHeaderSize + kMaxSize + 1> bytes{};

  u8 version() const { return bytes[0]; }
  u32 length() const { return bytes[1]; }  // total length of the blocks
  u8 product_type() const { return bytes[2]; }
  u8 extension_count() const { return bytes[3]; }
  u8 checksum() const { return bytes[kHeaderSize + length()]; }
  u8 expected_checksum() const;
};

// A block, including its header of three bytes.
struct Block {
  std::span<const u8> bytes;

  u8 tag() const { return bytes[0]; }
  u8 revision() const { return bytes[1]; }
  u32 length() const { return static_cast<u32>(bytes.size()) - 3; }
  u32 word(u32 at) const { return bytes[at] | bytes[at + 1] << 8; }
  u32 number(u32 at) const { return word(at) | word(at + 2) << 16; }
  std::array<u8, 3> vendor(u32 at = 3) const { return {bytes[at], bytes[at + 1], bytes[at + 2]}; }
};
const char* block_name(u8 tag);

struct TimingAxis {
  u32 active, blank, sync_offset, sync_width;
  bool is_positive;
  bool operator==(const TimingAxis&) const = default;
};
struct Timing {
  u64 pixel_clock;  // in Hz
  bool is_preferred;
  bool is_interlaced;
  u32 aspect_ratio;  // code from 1 to 8; 0: unknown
  TimingAxis across, down;
};

struct Product {
  std::array<u8, 3> vendor;
  u32 code, serial;
  u8 week, year, model_year;  // the year of the model; if it is given, `week` and `year` are not
  std::array<char, 237> name;
};

struct Tile {
  struct AxisValues {
    u32 across, down;
  };
  bool has_single_enclosure, has_bezels;
  u32 behaviour_of_several, behaviour_of_one;
  AxisValues tiles, location, size;
  std::array<u16, 4> bezels;
  std::array<u8, 3> vendor;
  u32 product, serial;
};

struct Backlight {                   // fixed-point numbers with 16 fractional bits
  u32 min_luminance, max_luminance;  // in nits
  u32 min_dimming, max_dimming, min_contrast, max_contrast;
};

enum class TimingCodeType : u32 { dmt = 0, cea = 1, hdmi = 2 };

class Delegate {
 public:
  virtual void parserWillFixSectionLength(const Section& section, u32 length) = 0;
  virtual bool parserDidReadSection(const Section& section, u8 expected_checksum, bool is_valid) = 0;
  virtual bool parserShouldRereadSection(u32 offset, u32 errors, bool is_direct) = 0;
  virtual void parserWillFixBlockLength(const Section&, const Block& block, u32 length) = 0;
  // Returns false if the block is to be ignored.
  virtual bool parserDidReadBlock(const Section&, const Block& block) = 0;

  virtual void parserDidParseTiming(const Section&, const Timing& timing) = 0;
  virtual void parserDidParseTimingCode(const Section&, u32 code, TimingCodeType type) = 0;
  virtual void parserDidParseTimingFormula(const Section&, u32 width, u32 height, u32 rate, bool is_preferred,
                                           bool is_fractional, u32 formula) = 0;
  virtual void parserDidParseProductIdentificationDataBlock(const Section&, const Product& product) = 0;
  virtual void parserDidParseDisplayParametersDataBlock(u32 width, u32 height) = 0;
  virtual void parserDidParseContainerIDDataBlock(std::span<const u8, 16> uuid) = 0;
  virtual void parserDidParseTiledDisplayTopologyDataBlock(const Block& block, const Tile& tile) = 0;
  virtual void parserDidParseCTADataBlock(const Block& block) = 0;
  virtual void parserDidParseVendorSpecificDataBlock(const Block& block) = 0;
  virtual void parserDidParseBacklight(const Backlight& backlight) = 0;

 protected:
  ~Delegate() = default;
};

class Parser {
 public:
  Parser(DataSource& source, Delegate& delegate) : source_(source), delegate_(delegate) {}
  IoStatus readDisplayID();

 private:
  IoStatus read_section(Section& section);
  IoStatus try_to_read_section(Section& section);
  IoStatus parse(const Section& section);

  DataSource& source_;
  Delegate& delegate_;
  u32 offset_ = 0;  // offset of the next section
};

// Parses a block and passes its content to the delegate. Blocks that are too short set an error status; unknown kinds
// of blocks do not change the status.
void parse_block(const Section& section, const Block& block, Delegate& delegate, IoStatus& status);

}  // namespace DisplayID
