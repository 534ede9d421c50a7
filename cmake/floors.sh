#!/bin/sh
# floors.sh: finds folders of an application that include each other in a circle. Whoever needs one of them would get them all,
# and a small test become a large one. Mostly one header closes it, which lies a floor too high: the folders that include
# the least of each other come first.
set -eu
cd "$(dirname "$0")/.."
circles=$(grep -roE --include='*.h' --include='*.cpp' '^#include "[a-z]+/[a-z_]+/' display hub neural sense |
  grep -vE '_test\.cpp:|/(native|test_kit)/' |
  awk -F '[/:"]' '
    { from = $1 "/" $2; to = $(NF - 2) "/" $(NF - 1) }
    $1 == $(NF - 2) && from != to && $2 !~ /\./ {
      ++includes[from " " to]
      sub(/:.*/, "")
      example[from " " to] = $0
    }
    END {
      do {  # A folder that includes none of the others that are left, or that none of them includes, is in no circle.
        split("", includers)
        split("", included)
        for (pair in includes) {
          split(pair, folder, " ")
          includers[folder[1]] = included[folder[2]] = 1
        }
        is_done = 1
        for (pair in includes) {
          split(pair, folder, " ")
          if (folder[1] in included && folder[2] in includers) continue
          delete includes[pair]
          is_done = 0
        }
      } while (!is_done)
      for (pair in includes) {
        split(pair, folder, " ")
        print includes[pair] " x " folder[1] " includes " folder[2] ": " example[pair]
      }
    }' | sort -n)
[ -z "$circles" ] || { echo "$circles"; exit 1; }
