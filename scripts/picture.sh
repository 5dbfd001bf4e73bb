#!/bin/sh
# picture.sh FILE PROGRAM [ARGUMENTS...]: starts the program on a virtual display, saves a picture of the screen after a
# few seconds and ends the program again. Fails when the program does not stay up.
set -eu
file=$1
shift
exec xvfb-run -a -s "-screen 0 1280x860x24" sh -c '
  file=$1; shift
  "$@" & program=$!
  sleep "${PICTURE_AFTER:-6}"
  kill -0 $program 2>/dev/null || { echo "The program ended early."; wait $program; exit 1; }
  import -window root "$file"
  kill $program
  wait $program || true' sh "$file" "$@"
