cmake_minimum_required(VERSION 3.25)
# Holds every folder to its USES, and USES to the order of the floors: a folder uses only what stands above it here.
set(order
  platform lintavo ui camera camera/sim
  camlib/include camlib/log camlib/ocl camlib/isp camlib/usb camlib/helper camlib/models
  camlib/models/usb2ccd camlib/models/usb2cmos camlib/models/usb2fpgacmos
  camlib/models/usb3ccd camlib/models/usb3sony camlib/models/usb3cmos
  camlib/core camlib/sim camlib
  netcam/include netcam/usys netcam/oep netcam/n2f netcam/core netcam/sim netcam
  app/bitmap app/process/cvtools morvessa dovrin app/base app/imagewin app/imagewin/browser
  app/measure app/measure/panes app/capture app/capture/livestack app/capture/panel app/capture/pages app/capture/aids
  app/process/commands app/process/profile app/process/adjust app/process/filters app/process/composite
  app/process/jobs app/process/count app/process/edf app/process/edf/wizard app)
file(STRINGS ${FOLDERS} rows)
set(bad 0)
foreach(row IN LISTS rows)
  string(REGEX MATCH "^([^:]+): ?([^:]*):(.*)$" _ "${row}")
  set(dir ${CMAKE_MATCH_1})
  string(REPLACE " " ";" test_uses "${CMAKE_MATCH_3}")
  string(REPLACE " " ";" uses "${CMAKE_MATCH_2}")
  list(FIND order ${dir} place)
  if(place LESS 0)
    message("${dir}: not in the list of floors")
    set(bad 1)
  endif()
  foreach(used IN LISTS uses)
    list(FIND order ${used} other)
    if(other LESS 0 OR NOT other LESS place)
      message("${dir}: uses ${used}, which does not stand above it")
      set(bad 1)
    endif()
  endforeach()
  file(GLOB files ${ROOT}/${dir}/*.cpp ${ROOT}/${dir}/*.h)
  foreach(file IN LISTS files)
    file(STRINGS ${file} lines REGEX "^#include \"")
    foreach(line IN LISTS lines)
      string(REGEX MATCH "\"([^\"]+)\"" _ "${line}")
      set(path ${CMAKE_MATCH_1})
      get_filename_component(from ${path} DIRECTORY)
      if(from STREQUAL "" OR from STREQUAL dir OR from STREQUAL "platform/testing")
        continue()
      endif()
      if(from IN_LIST test_uses AND file MATCHES "(_test\\.cpp|_bench\\.cpp|/testing\\.h)$")
        continue()
      endif()
      if(EXISTS ${ROOT}/${path} AND NOT from IN_LIST uses)
        message("${file}: includes ${path}, but ${dir} does not name ${from} in USES")
        set(bad 1)
      endif()
    endforeach()
  endforeach()
endforeach()
if(bad)
  message(FATAL_ERROR "includes and floors differ")
endif()
