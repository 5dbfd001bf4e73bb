#!/bin/sh
# bench.sh [NAME]: runs the benchmarks of NAME (view, files, bitmap, zentrix, isp, quorlan, live, livestack, pane,
# measure, engines), or all that there are. Each prints lines "ratio: WHAT = NUMBER". Run nothing else meanwhile.
. "$(dirname "$0")/scripts/setup.sh"
install_packages
mkdir -p "$BUILD"
configure "$BUILD"
cmake --build "$BUILD" --target "${1:+bench_}${1:-benches}"
export PLATFORM_SETTINGS=:memory: QT_QPA_PLATFORM=offscreen QUORLAN_LOCAL_IPV4=127.0.0.1
for name in ${1:-view files bitmap zentrix isp quorlan live livestack pane measure engines}; do
  if [ -x "$BUILD/bin/bench_$name" ]; then alone "$BUILD/bin/bench_$name"; fi
done
