# Switches AUTOMOC on for a target, and makes it run again when a file is added. CMake alone would check only the files
# that were there before.
function(use_moc target)
  set_target_properties(${target} PROPERTIES AUTOMOC ON)
  file(GLOB files CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/*.h)
  set(known ${CMAKE_CURRENT_BINARY_DIR}/${target}_files.txt)
  if(EXISTS ${known})
    file(READ ${known} before)
  endif()
  if(NOT "${files}" STREQUAL "${before}")
    file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${target}_autogen/timestamp)
    file(WRITE ${known} "${files}")
  endif()
endfunction()

# folder(USES a/b c ... LINK Qt6::Widgets ... [TEST_USES d ...] [BENCH opencv ...] [PROGRAM name] [SHARED] [FAST])
#
# Builds a folder. Most folders' CMakeLists.txt consist of this one call. The .cpp files become a library, and the
# _test.cpp files a test program. Each NAME_bench.cpp becomes a benchmark program, which ./bench.sh runs as NAME.
#
# USES       the folders whose headers this folder may include; cmake/check_includes.cmake checks that
# LINK       libraries from outside the project; with Qt6::Widgets, the test program gets a QApplication
# TEST_USES  further folders that only the tests and benchmarks use, such as a simulator
# BENCH      libraries that only the benchmarks use, to compare their speed with ours
# FAST       optimises loops over pixels for speed; this never changes a result
# PROGRAM    name of the program that is made of main.cpp
# SHARED     makes the library a shared one
#
# A program finds its configuration, an .exml file, by its own name. So all .exml files of the folder are copied beside
# the program, and for each one with another name a copy of the program gets that name. The .dye file, which has the
# default list of dyes, is copied there under each of these names.
function(folder)
  cmake_parse_arguments(F "SHARED;FAST" "PROGRAM" "USES;TEST_USES;LINK;BENCH" ${ARGN})
  file(RELATIVE_PATH dir ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "_" name ${dir})
  set_property(GLOBAL APPEND PROPERTY SUITE_FOLDERS ${dir})
  set_property(GLOBAL PROPERTY SUITE_USES_${name} "${F_USES}:${F_TEST_USES}")
  string(REPLACE "/" "_" test_links "${F_TEST_USES}")

  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  set(tests ${sources})
  set(benches ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "(_test|_bench|/main)\\.cpp$")

  set(links ${F_LINK})
  foreach(used IN LISTS F_USES)
    string(REPLACE "/" "_" target ${used})
    list(APPEND links ${target})
  endforeach()

  if(sources)
    if(F_SHARED)
      add_library(${name} SHARED ${sources})
    else()
      add_library(${name} STATIC ${sources})
    endif()
    if(F_FAST)
      target_compile_options(${name} PRIVATE -O3 -fno-math-errno -fno-trapping-math)
    endif()
    if(SANITIZE STREQUAL "thread")
      set_source_files_properties(${CMAKE_SOURCE_DIR}/platform/parallel.cpp PROPERTIES COMPILE_OPTIONS -fno-sanitize=thread)
    endif()
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${links} Threads::Threads)
    file(STRINGS ${CMAKE_CURRENT_SOURCE_DIR}/CMakeLists.txt own REGEX "Qt6::")
    if(own)
      use_moc(${name})
    endif()
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} INTERFACE ${links})
  endif()

  set(main plain)
  if("Qt6::Widgets" IN_LIST F_LINK)
    set(main qt)
  endif()
  if(tests)
    add_executable(${name}_test ${tests} ${CMAKE_SOURCE_DIR}/platform/testing/${main}_main.cc)
    target_link_libraries(${name}_test PRIVATE ${name} ${test_links} GTest::gmock)
    if(main STREQUAL qt)
      target_link_libraries(${name}_test PRIVATE Qt6::Widgets Qt6::Test)
      use_moc(${name}_test)
    endif()
    add_test(NAME ${dir} COMMAND ${name}_test)
    set_tests_properties(${dir} PROPERTIES TIMEOUT 600)
    if("netcam/sim" IN_LIST F_TEST_USES OR dir STREQUAL "netcam/sim")  # the simulated cameras have fixed ports
      set_tests_properties(${dir} PROPERTIES RESOURCE_LOCK network_cameras)
    endif()
  endif()
  if(F_PROGRAM)
    add_executable(${F_PROGRAM} main.cpp)
    target_link_libraries(${F_PROGRAM} PRIVATE ${name})
    file(GLOB configurations CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.exml)
    foreach(configuration IN LISTS configurations)
      get_filename_component(other ${configuration} NAME_WE)
      configure_file(${configuration} ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${other}.exml COPYONLY)
      configure_file(${F_PROGRAM}.dye ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${other}.dye COPYONLY)
      if(NOT other STREQUAL F_PROGRAM)
        add_custom_command(OUTPUT ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${other}
          COMMAND ${CMAKE_COMMAND} -E copy $<TARGET_FILE:${F_PROGRAM}> ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${other}
          DEPENDS ${F_PROGRAM})
        add_custom_target(${other} ALL DEPENDS ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${other})
      endif()
    endforeach()
  endif()
  foreach(bench IN LISTS benches)
    get_filename_component(stem ${bench} NAME_WE)
    string(REGEX REPLACE "_bench$" "" stem ${stem})
    add_executable(bench_${stem} EXCLUDE_FROM_ALL ${bench})
    target_link_libraries(bench_${stem} PRIVATE ${name} ${test_links} ${F_BENCH})
    set_property(GLOBAL APPEND PROPERTY SUITE_BENCHES bench_${stem})
  endforeach()
endfunction()

# Adds the check of the includes and the target `benches`. Call this function after all folders were added.
function(finish_folders)
  get_property(folders GLOBAL PROPERTY SUITE_FOLDERS)
  set(text "")
  foreach(dir IN LISTS folders)
    string(REPLACE "/" "_" name ${dir})
    get_property(uses GLOBAL PROPERTY SUITE_USES_${name})
    string(REPLACE ";" " " uses "${uses}")
    string(APPEND text "${dir}: ${uses}\n")
  endforeach()
  file(WRITE ${CMAKE_BINARY_DIR}/folders.txt "${text}")
  add_test(NAME includes COMMAND ${CMAKE_COMMAND} -DROOT=${CMAKE_SOURCE_DIR} -DFOLDERS=${CMAKE_BINARY_DIR}/folders.txt
    -P ${CMAKE_SOURCE_DIR}/cmake/check_includes.cmake)
  get_property(benches GLOBAL PROPERTY SUITE_BENCHES)
  add_custom_target(benches DEPENDS ${benches})
endfunction()
