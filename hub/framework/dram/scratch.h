// Large memory in the system's DRAM, all zeros at first. Mapping it takes some time, so it is there only for those who
// say so, while the DRAM is powered:
//
//   DRAM_SCRATCH constinit Rings rings;
//   ...
//   const DRAMScratch mapped;
//   rings.push(entry);
#pragma once

#define DRAM_SCRATCH [[gnu::section(".bss.dram_scratch")]]

class DRAMScratch {  // one at a time
 public:
  DRAMScratch();
  ~DRAMScratch();
  DRAMScratch(const DRAMScratch&) = delete;
};
