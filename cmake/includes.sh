#!/bin/sh
# includes.sh: finds files that use the standard library without including a header for it. The compiler does not report
# this, since most of these headers are precompiled.
set -eu
cd "$(dirname "$0")/.."
names='algorithm: sort min max clamp find find_if any_of all_of none_of count_if copy fill equal transform reverse
array: array
bit: bit_cast popcount countr_zero
cmath: sin cos sqrt pow exp log floor round lround
cstring: memcpy memcmp memset strlen
deque: deque
functional: function
iostream: cout cerr
map: map multimap
memory: unique_ptr make_unique shared_ptr
numeric: accumulate iota
optional: optional nullopt
random: mt19937 uniform_int_distribution normal_distribution
set: set
span: span
stdexcept: runtime_error logic_error invalid_argument
string: string to_string
string_view: string_view
vector: vector'
missing=$({ echo "$names"; find [a-z]* -path build -prune -o \( -name '*.cpp' -o -name '*.h' \) -print; } | awk '
  /:/ {
    for (i = 2; i <= NF; ++i) header_of[$i] = substr($1, 1, length($1) - 1)
    next
  }
  {
    while ((getline line < $0) > 0) {
      if (line ~ /^#include /) {
        split(line, part, /["<>]/)
        includes[$0] = includes[$0] " " part[2]
      }
      sub(/\/\/.*/, "", line)
      while (match(line, /std::[a-z0-9_]+/)) {
        name = substr(line, RSTART + 5, RLENGTH - 5)
        line = substr(line, RSTART + RLENGTH)
        if (name in header_of) used[$0 " " header_of[name]] = name
      }
    }
    close($0)
  }
  function reaches(file, header,    i, included) {
    if (file == header || (file == "string" && header == "string_view")) return 1
    if (!((file, header) in reached)) {
      reached[file, header] = 0
      split(includes[file], included)
      for (i in included)
        if (reaches(included[i], header)) reached[file, header] = 1
    }
    return reached[file, header]
  }
  END {
    for (use in used) {
      split(use, part)
      if (!reaches(part[1], part[2])) print part[1] ": std::" used[use] " needs <" part[2] ">"
    }
  }' | sort)
[ -z "$missing" ] || { echo "$missing"; exit 1; }
