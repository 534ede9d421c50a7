  /* Code and data that are mapped only at times, and texts that only the host needs. */
  "__ETEXT,__text" 0x10000000 : { *(.overlay_text) }
  "__EDATA,__data" 0x10100000 : { *(.overlay_data) }
  "__OS_LOG,__string" 0x20000000 (INFO) : { KEEP(*(.log_strings)) }
