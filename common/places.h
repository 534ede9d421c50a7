// Lists whose entries stand in many files. The list names all places once, in its order, and a file that has something
// takes its place there. A misspelt place does not compile, one that is taken twice does not link, and one that no file
// takes is missing, so that an image or a test is made of those that it needs.
//
//   #define ALL_PILOTS(PLACE) PLACE(captain, 'cptn') PLACE(mate, 'mate')          the list's header
//   DECLARE_PLACES(pilots, Pilot, ALL_PILOTS)
//   #define PILOT(place, object) TAKE_PLACE(pilots, place, object)
//
//   constinit Veteran veteran;                                                    a file that has one
//   PILOT(captain, veteran);
//
//   PLACES_MAY_BE_MISSING(pilots, ALL_PILOTS)                                     who goes through the list: &pilots::mate
//                                                                                 is null if there is none
#pragma once

#define DECLARE_PLACES(list, Type, ALL_PLACES) \
  namespace list {                             \
  using Taker = Type;                          \
  ALL_PLACES(DECLARE_PLACE)                    \
  }
#define DECLARE_PLACE(place, ...) extern Taker* const place;

// `::`, since the object may be called as its place.
#define TAKE_PLACE(list, place, object) constinit decltype(list::place) list::place = &::object

#define PLACES_MAY_BE_MISSING(list, ALL_PLACES) \
  namespace list {                              \
  ALL_PLACES(PLACE_MAY_BE_MISSING)              \
  }
#define PLACE_MAY_BE_MISSING(place, ...) extern Taker* const place [[gnu::weak]];
