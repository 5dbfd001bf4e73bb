#!/bin/sh
# locks.sh BUILD: clang looks whether all that belongs to a mutex (platform/mutex.h) is touched only while that is held,
# in every file of the built folder BUILD that includes the header.
set -eu
cd "$1"
ninja -t deps | awk '/^[^ ]/ { object = $1 } / .*platform\/mutex\.h$/ { sub(":$", "", object); print object }' | sort -u |
  xargs ninja -t commands -s |
  sed -nE 's/^.*ccache //; s/^[^ ]*(g\+\+|c\+\+) (.*) -MD .* -c ([^ ]+).*$/clang++-19 \2 -fsyntax-only -Wno-everything -Werror=thread-safety \3/p' |
  xargs -d '\n' -n 1 -P "$(nproc)" sh -c
