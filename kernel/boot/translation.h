// What the start-up stub and the page-table code must agree on. Also read by the assembler.
#pragma once

#ifndef KSQ_PAGE_SIZE
#define KSQ_PAGE_SIZE 4096
#endif

#if KSQ_PAGE_SIZE == 16384
#define KSQ_PAGE_SHIFT 14
#define KSQ_GRANULE (2 << 14 | 1 << 30)  // for both translation bases
#else
#define KSQ_PAGE_SHIFT 12
#define KSQ_GRANULE (2 << 30)
#endif
#define KSQ_INDEX_BITS (KSQ_PAGE_SHIFT - 3)  // a table fills a page

// Translation control: both spaces walk their tables through write-back caches.
#define KSQ_TRANSLATION_CONTROL (KSQ_GRANULE | 1 << 8 | 1 << 24)
#define KSQ_NO_LOWER_WALKS (1 << 7)
#define KSQ_NO_UPPER_WALKS (1 << 23)

// Memory attributes by index: 0 and 5 write-back, 2 and 3 cached in one of the two domains only, the others device.
#define KSQ_MEMORY_ATTRIBUTES 0x0000FF004FF400FF

// MMU, caches, writable pages are not executable, exceptions leave privileged-access-never alone.
#define KSQ_SYSTEM_CONTROL (1 << 0 | 1 << 2 | 1 << 12 | 1 << 19 | 1 << 23)

// Page descriptors of the image's own segments: read-only and executable; read-write and never executable.
#define KSQ_TABLE 0x403
#define KSQ_CODE_PAGE 0x4C3
#define KSQ_DATA_PAGE 0x60000000000643

// The lower space of an image that uses both has just the image and what is mapped next to it.
#define KSQ_LOWER_SPACE_LOG2 25

// The one core that must be set before its MMU goes on; kernel/boot/cpu.cpp knows the others.
#define KSQ_EARLY_SET_CORE_TYPE 2
#define KSQ_EARLY_SET_CORE 0x000F0020
