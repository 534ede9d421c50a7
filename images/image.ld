/* Sections are called as they appear in the finished image, "SEGMENT,section". Sizes come from firmware_image. */
ENTRY(ksq_start_anywhere)
PHDRS { text PT_LOAD FLAGS(5); data PT_LOAD FLAGS(6); }

SECTIONS {
  . = 0;
  __ksq_image_start = .;
  "__TEXT,__text" : { KEEP(*(.start)) *(.text .text.*) } :text
  "__TEXT,__const" : { *(.rodata .rodata.*) }
  "__TEXT,_ksq_mtab" : { *(_ksq_mtab) }
  "__TEXT,_ksq_threads" : { __ksq_threads_start = .; KEEP(*(_ksq_threads)) __ksq_threads_end = .; }
  "__TEXT,__constructor" : { __ksq_constructors_start = .; KEEP(*(__constructor)) __ksq_constructors_end = .; }
  "__TEXT,__mod_init_func" : {
    __ksq_mod_init_start = .;
    KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*) .init_array))
    __ksq_mod_init_end = .;
  }
  . = ALIGN(image_PAGE_SIZE);
  __ksq_text_end = .;

  __ksq_data_start = .;
  "__DATA,_ksq_patchbay" : { __ksq_patchbay_start = .; KEEP(*(_ksq_patchbay)) __ksq_patchbay_end = .; } :data
  "__DATA,_ksq_power" : { *(_ksq_power) }
  "__DATA,__data" : { *(.data .data.* .got .got.plt) }
  /* A stack is filled only behind a first written word. */
  "__DATA,_ksq_init_stack" ALIGN(16) : {
    __ksq_init_stack = .; QUAD(0x4B4341545351534B) FILL(0x4B5351535441434B) . += image_INIT_STACK - 8;
  }
  "__DATA,_ksq_irq_stack" ALIGN(16) : {
    __ksq_irq_stack = .; QUAD(0x4B4341545351534B) FILL(0x4B5351535441434B) . += image_IRQ_STACK - 8;
    __ksq_crt_irq_stack_top = .;
  }
  "__DATA,_ksq_exc_stack" ALIGN(16) : {
    __ksq_exc_stack = .; QUAD(0x4B4341545351534B) FILL(0x4B5351535441434B) . += image_EXC_STACK - 8;
    __ksq_crt_exc_stack_top = .;
  }
  /* The start-up stub's tables are in use when the zero-fill runs, so they come from the file. */
  "__DATA,_ksq_boot" ALIGN(0x1000) : { __ksq_armv8_bootstrap_page = .; QUAD(0) . += image_BOOT_PAGES * 0x1000 - 8; }
  __ksq_data_content = . - __ksq_data_start;

  "__DATA,_ksq_page_tables" ALIGN(0x1000) (NOLOAD) : { __ksq_crt_mmu_tables = .; . += image_PAGE_TABLES * 0x1000; }
  "__DATA,_ksq_heap" ALIGN(0x1000) (NOLOAD) : { __ksq_heap_start = .; . += image_HEAP; __ksq_heap_end = .; }
  "__DATA,__zerofill" ALIGN(16) (NOLOAD) : {
    __ksq_zerofill_start = .; *(.bss .bss.* COMMON) . = ALIGN(16); __ksq_zerofill_end = .;
  }
  . = ALIGN(image_PAGE_SIZE);
  __ksq_data_end = .;
  .tbss : { *(.tbss*) }  /* errno; the thread block that TPIDR_EL0 names holds it */

  .note.gnu.build-id 0 (INFO) : { *(.note.gnu.build-id) } :NONE
  /DISCARD/ : { *(.comment .note* .eh_frame*) }
}

__ksq_crt_init_stack_len = image_INIT_STACK;
__ksq_armv8_bootstrap_pages = image_BOOT_PAGES;
__ksq_crt_mmu_num_tables = image_PAGE_TABLES;
__ksq_crt_mmu_addr_space_size_log2 = image_ADDRESS_SPACE_LOG2;
__ksq_crt_mmu_ttbr_select_bitmap = image_TTBR_SELECT;
__ksq_patchbay_size = __ksq_patchbay_end - __ksq_patchbay_start;
__ksq_chain_starts_start = 0;
__ksq_chain_starts_end = 0;
