# What `cmake --install` installs: the application, and the camera libraries, which other programs may use, too.
include(GNUInstallDirs)

# installed_library(TARGET DESCRIPTION text HEADERS files... [SUITE_HEADERS files...])
#
# Installs a shared library with libplatform.so, which it finds beside itself, with its headers and with a pkg-config
# file. That file, and the component for `cmake --install --component`, have the name of the library's file: zentrix for
# libzentrix.so. The installed files may be moved as a whole.
# SUITE_HEADERS names the headers of other folders that the library's C++ header includes, by their paths from the root.
function(installed_library target)
  cmake_parse_arguments(L "" "DESCRIPTION" "HEADERS;SUITE_HEADERS" ${ARGN})
  get_target_property(name ${target} OUTPUT_NAME)
  if(NOT name)
    set(name ${target})
  endif()
  set_target_properties(${target} PROPERTIES INSTALL_RPATH $ORIGIN)
  install(TARGETS ${target} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR} COMPONENT ${name})
  # libplatform.so is installed as a plain file, since its target may not exist yet. It contains no path that the
  # installation would have to change.
  install(FILES $<TARGET_FILE:platform> DESTINATION ${CMAKE_INSTALL_LIBDIR} COMPONENT ${name})
  install(FILES ${L_HEADERS} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR} COMPONENT ${name})
  foreach(header IN LISTS L_SUITE_HEADERS)
    get_filename_component(folder ${header} DIRECTORY)
    install(FILES ${CMAKE_SOURCE_DIR}/${header} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/${PROJECT_NAME}/${folder} COMPONENT ${name})
  endforeach()

  file(RELATIVE_PATH headers ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
  file(CONFIGURE OUTPUT ${name}.pc @ONLY CONTENT [[
libdir=${pcfiledir}/..
includedir=${libdir}/@headers@

Name: @name@
Description: @L_DESCRIPTION@
Version: @PROJECT_VERSION@
Cflags: -I${includedir} -I${includedir}/@PROJECT_NAME@
Libs: -L${libdir} -l@name@
]])
  install(FILES ${CMAKE_CURRENT_BINARY_DIR}/${name}.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig COMPONENT ${name})
endfunction()

# installed_program(TARGET LIBRARIES files...)
#
# Installs a program with the files of its folder that are named after it: .exml, .dye, .svg, .mime (the program's own
# file types) and .desktop.in. The program looks in its own folder for its configuration, its dye list and the libraries
# that it loads by name. So it gets a folder of its own, with links to these libraries. bin/ has a link to the program.
function(installed_program program)
  cmake_parse_arguments(P "" "" "LIBRARIES" ${ARGN})
  set(home ${CMAKE_INSTALL_LIBDIR}/${program})
  set(made ${CMAKE_CURRENT_BINARY_DIR}/installed)
  set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME ${program})
  set_target_properties(${program} PROPERTIES INSTALL_RPATH $ORIGIN/..)
  install(TARGETS ${program} RUNTIME DESTINATION ${home})
  install(FILES ${program}.exml ${program}.dye DESTINATION ${home})
  install(FILES ${program}.svg DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/scalable/apps)
  install(FILES ${program}.mime DESTINATION ${CMAKE_INSTALL_DATADIR}/mime/packages RENAME ${program}.xml)

  file(MAKE_DIRECTORY ${made})
  foreach(library IN LISTS P_LIBRARIES)
    file(CREATE_LINK ../${library} ${made}/${library} SYMBOLIC)
    install(FILES ${made}/${library} DESTINATION ${home})
  endforeach()
  file(RELATIVE_PATH way ${CMAKE_INSTALL_FULL_BINDIR} ${CMAKE_INSTALL_FULL_LIBDIR}/${program}/${program})
  file(CREATE_LINK ${way} ${made}/${program} SYMBOLIC)
  install(FILES ${made}/${program} DESTINATION ${CMAKE_INSTALL_BINDIR})

  # The desktop entry names the program by its whole path, which is known only when it is installed.
  install(CODE "
    get_filename_component(prefix \"\${CMAKE_INSTALL_PREFIX}/\" ABSOLUTE)
    get_filename_component(program \"${CMAKE_INSTALL_BINDIR}/${program}\" ABSOLUTE BASE_DIR \"\${prefix}\")
    configure_file(\"${CMAKE_CURRENT_SOURCE_DIR}/${program}.desktop.in\" \"${made}/${program}.desktop\" @ONLY)")
  install(FILES ${made}/${program}.desktop DESTINATION ${CMAKE_INSTALL_DATADIR}/applications)

  # Desktops look up file types and their programs in databases, which must be updated. With DESTDIR a package is being
  # made, and whoever installs the package updates them. A machine without these commands has no such databases.
  install(CODE "
    if(NOT DEFINED ENV{DESTDIR})
      get_filename_component(data \"${CMAKE_INSTALL_DATADIR}\" ABSOLUTE BASE_DIR \"\${prefix}\")
      execute_process(COMMAND update-mime-database \"\${data}/mime\" ERROR_QUIET)
      execute_process(COMMAND update-desktop-database \"\${data}/applications\" ERROR_QUIET)
    endif()")
endfunction()

# installed_example(NAME LIBRARY name [RUN command...])
#
# Adds the test examples/NAME. The test installs the library into an empty folder, builds examples/NAME.c as C99 with
# the options that pkg-config gives, and runs the example. If RUN is given, the test runs this command instead, which
# finds the path of the example in $EXAMPLE.
function(installed_example example)
  cmake_parse_arguments(E "" "LIBRARY" "RUN" ${ARGN})
  get_directory_property(sanitizer DIRECTORY ${CMAKE_SOURCE_DIR} LINK_OPTIONS)
  add_test(NAME examples/${example} COMMAND ${CMAKE_SOURCE_DIR}/scripts/installed_example.sh
    ${CMAKE_BINARY_DIR} ${E_LIBRARY} ${CMAKE_SOURCE_DIR}/examples/${example}.c ${E_RUN})
  set_tests_properties(examples/${example} PROPERTIES TIMEOUT 120 ENVIRONMENT
    "CMAKE=${CMAKE_COMMAND};CC=${CMAKE_C_COMPILER};CXX=${CMAKE_CXX_COMPILER};CFLAGS=${sanitizer};LIBDIR=${CMAKE_INSTALL_LIBDIR}")
endfunction()
