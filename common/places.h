// Lists whose entries are defined in many files. A header declares the list as a sequence of named places. Each file
// that defines an entry puts it into one of these places. A misspelt place does not compile, and a place with two
// entries does not link. A place without an entry stays empty, so that each image or test contains only the entries
// that it needs.
//
//   #define ALL_PILOTS(PLACE) PLACE(captain, 'cptn') PLACE(mate, 'mate')          the list's header
//   DECLARE_PLACES(pilots, Pilot, ALL_PILOTS)
//   #define PILOT(place, object) TAKE_PLACE(pilots, place, object)
//
//   constinit Veteran veteran;                                                    a file with an entry
//   PILOT(captain, veteran);
//
//   PLACES_MAY_BE_MISSING(pilots, ALL_PILOTS)                                     the file that reads the list;
//                                                                                 &pilots::mate is null if it is empty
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
