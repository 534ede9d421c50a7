// Lists whose entries are defined in many files. A header declares the list as a sequence of named slots. Each file
// that defines an entry puts it into one of these slots. A misspelt slot does not compile, and a slot with two
// entries does not link. A slot without an entry stays empty, so that each image or test contains only the entries
// that it needs.
//
//   #define ALL_PILOTS(SLOT) SLOT(captain, 'cptn') SLOT(mate, 'mate')   the list's header
//   DECLARE_SLOTS(pilots, Pilot, ALL_PILOTS)
//   #define PILOT(slot, object) FILL_SLOT(pilots, slot, object)
//
//   constinit Veteran veteran;                                          a file with an entry
//   PILOT(captain, veteran);
//
//   OPTIONAL_SLOTS(pilots, ALL_PILOTS)                                  the file that reads the list;
//                                                                       the address of an empty slot is null
#pragma once

#define DECLARE_SLOTS(list, Type, ALL_SLOTS) \
  namespace list {                           \
  using SlotType = Type;                     \
  ALL_SLOTS(DECLARE_SLOT)                    \
  }
#define DECLARE_SLOT(slot, ...) extern SlotType* const slot;

// `::`, since the object may have the same name as its slot.
#define FILL_SLOT(list, slot, object) constinit decltype(list::slot) list::slot = &::object

#define OPTIONAL_SLOTS(list, ALL_SLOTS) \
  namespace list {                      \
  ALL_SLOTS(OPTIONAL_SLOT)              \
  }
#define OPTIONAL_SLOT(slot, ...) extern SlotType* const slot [[gnu::weak]];
