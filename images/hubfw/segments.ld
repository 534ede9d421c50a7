  /* The overlay in DRAM, within reach of the image's calls. */
  "__ETEXT,__text" 0x01000000 : { __hmx_dram_code_start = .; *(.overlay_text) }
  "__ETEXT,__const" : { *(.overlay_rodata) __hmx_dram_code_end = .; }
  "__EDATA,__data" ALIGN(0x1000) : { __hmx_dram_data_start = .; *(.overlay_data) __hmx_dram_data_end = .; }
  "__EDATA,__zerofill" ALIGN(0x1000) (NOLOAD) : {
    __hmx_dram_scratch_start = .;
    *(.bss.dram_scratch)
    __hmx_dram_scratch_end = .;
  }
  /* Texts of log records, which only the host needs: a record has their offset. */
  "__OS_LOG,__string" 0x20000000 (INFO) : { __hmx_log_strings = .; KEEP(*(.log_strings)) }
  "__QVRA,__qvra_log_strin" 0xFF000000 (INFO) : { KEEP(*(.motion_log_strings)) }
