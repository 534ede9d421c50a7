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

// Descriptors: of a table; of pages that are read-only and executable, read-write, read-only.
#define KSQ_TABLE 0x403
#define KSQ_CODE_PAGE 0x4C3
#define KSQ_DATA_PAGE 0x60000000000643
#define KSQ_CONSTANT_PAGE 0x600000000006C3

// The lower space of an image that uses both has just the image and what is mapped next to it.
#define KSQ_LOWER_SPACE_LOG2 25

// Values of _arm_resume_flag: what the start-up code finds when the core starts.
#define KSQ_NEVER_STARTED 0xFEED1B00
#define KSQ_RESUME_READY 0xCAFE4B0B  // goes on at _arm_resume_address
#define KSQ_RESUME_SPENT 0xBAADF1AC  // its saved state was used: there is no way on

// Identification register of the core types, without what tells revisions apart.
#define KSQ_CORE_IDENTIFICATION(type) (0x000F0000 | (type) << 4)
#define KSQ_CORE_REVISION 0x00F0000F
