// Constants that the start-up code and the page table code share. Also included by assembler code.
#pragma once

#ifndef KSQ_PAGE_SIZE
#define KSQ_PAGE_SIZE 4096
#endif

#if KSQ_PAGE_SIZE == 16384
#define KSQ_PAGE_SHIFT 14
#define KSQ_GRANULE (2 << 14 | 1 << 30)  // for both translation base registers
#else
#define KSQ_PAGE_SHIFT 12
#define KSQ_GRANULE (2 << 30)
#endif
#define KSQ_INDEX_BITS (KSQ_PAGE_SHIFT - 3)  // a table fills one page

// Translation control: the core reads the tables of both address spaces with the same memory attributes with which it
// writes them (KSQ_DATA_PAGE). Otherwise, some cores would bypass the cache and read outdated entries.
#define KSQ_WALK_ATTRIBUTES 0x25  // write-back caches, outer shareable
#define KSQ_TRANSLATION_CONTROL (KSQ_GRANULE | KSQ_WALK_ATTRIBUTES << 8 | KSQ_WALK_ATTRIBUTES << 24)
#define KSQ_NO_LOWER_WALKS (1 << 7)
#define KSQ_NO_UPPER_WALKS (1 << 23)

// Memory attributes by index: 0 and 5 are write-back; 2 is cached only in the outer domain, 3 only in the inner one;
// the others are device memory.
#define KSQ_MEMORY_ATTRIBUTES 0x0000FF004FF400FF

// Enables MMU and caches, and prevents execution of writable pages. Exceptions do not change the
// privileged-access-never bit.
#define KSQ_SYSTEM_CONTROL (1 << 0 | 1 << 2 | 1 << 12 | 1 << 19 | 1 << 23)

// Descriptors of a table, a page of code (read-only and executable), a page of data (read-write), and a page of
// constants (read-only).
#define KSQ_TABLE 0x403
#define KSQ_CODE_PAGE 0x4C3
#define KSQ_DATA_PAGE 0x60000000000643
#define KSQ_CONSTANT_PAGE 0x600000000006C3

// In an image that uses both address spaces, the lower one only contains the image and the memory mapped next to it.
#define KSQ_LOWER_SPACE_LOG2 25

// Values of _arm_resume_flag, which the start-up code reads when the core starts.
#define KSQ_NEVER_STARTED 0xFEED1B00
#define KSQ_RESUME_READY 0xCAFE4B0B  // continue at _arm_resume_address
#define KSQ_RESUME_SPENT 0xBAADF1AC  // the saved state was already used: the image cannot continue

// Identification register of a core type, without the fields for revisions.
#define KSQ_CORE_IDENTIFICATION(type) (0x000F0000 | (type) << 4)
#define KSQ_CORE_REVISION 0x00F0000F
