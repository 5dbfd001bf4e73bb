#!/bin/sh
# bench.sh [NAME]: runs the benchmarks of NAME (view, files, bitmap, zentrix, isp, quorlan, live, livestack, pane,
# measure, dialogs, engines), or all benchmarks. They print lines such as "ratio: WHAT = NUMBER". Run nothing else at
# the same time, since that would change the times.
. "$(dirname "$0")/scripts/setup.sh"
install_packages
mkdir -p "$BUILD"
configure "$BUILD"
# The benchmarks of NAME are the files NAME_bench.cpp and NAME_MORE_bench.cpp in any folder.
name=${1:-*}
programs=$(find "$ROOT" -name 'build*' -type d -prune -o \( -name "${name}_bench.cpp" -o -name "${name}_*_bench.cpp" \) \
  -printf 'bench_%f\n' | sed 's/_bench.cpp$//' | sort)
[ -n "$programs" ] || { echo "There is no such benchmark."; exit 1; }
cmake --build "$BUILD" --target $programs
export PLATFORM_SETTINGS=:memory: QT_QPA_PLATFORM=offscreen QUORLAN_LOCAL_IPV4=127.0.0.1
for program in $programs; do alone "$BUILD/bin/$program"; done
