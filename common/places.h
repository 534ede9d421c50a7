// Lists whose entries are defined in many files. One header names all places of the list in order, and a file that
// defines an entry takes its place. A misspelt place does not compile, and a place that two files take does not link. A
// place that no file takes stays empty, so that each image or test contains only the entries that it needs.
//
//   #define ALL_PILOTS(PLACE) PLACE(captain, 'cptn') PLACE(mate, 'mate')          the list's header
//   DECLARE_PLACES(pilots, Pilot, ALL_PILOTS)
//   #define PILOT(place, object) TAKE_PLACE(pilots, place, object)
//
//   constinit Veteran veteran;                                                    a file with an entry
//   PILOT(captain, veteran);
//
//   PLACES_MAY_BE_MISSING(pilots, ALL_PILOTS)                                     the file that reads the list: &pilots::mate
//                                                                                 is null if no file takes the place
#pragma once

#define DECLARE_PLACES(list, Type, ALL_PLACES) \
  namespace list {                             \
  using Taker = Type;                          \
  ALL_PLACES(DECLARE_PLACE)                    \
  }
#define DECLARE_PLACE(place, ...) extern Taker* const place;

// `::`, since the object may have the same name as its place.
#define TAKE_PLACE(list, place, object) constinit decltype(list::place) list::place = &::object

#define PLACES_MAY_BE_MISSING(list, ALL_PLACES) \
  namespace list {                              \
  ALL_PLACES(PLACE_MAY_BE_MISSING)              \
  }
#define PLACE_MAY_BE_MISSING(place, ...) extern Taker* const place [[gnu::weak]];
