# Joins the texts.en of all folders into the table of lintavo/ by the tool in lintavo/main.cpp, which also checks the
# texts. The tool lists all files that it has read. So it runs again when one of them changes, but the table is compiled
# only if it has changed.
function(join_texts)
  add_executable(join_texts lintavo/main.cpp lintavo/text_file.cpp)
  target_include_directories(join_texts PRIVATE ${CMAKE_SOURCE_DIR})
  set(out ${CMAKE_BINARY_DIR}/english_texts.cpp)
  add_custom_command(OUTPUT ${out} COMMAND join_texts ${CMAKE_SOURCE_DIR} ${out} ${out}.d
    DEPENDS join_texts DEPFILE ${out}.d COMMENT "Joining texts" VERBATIM)
  add_library(english_texts STATIC ${out})
  target_include_directories(english_texts PRIVATE ${CMAKE_SOURCE_DIR})
  target_link_libraries(lintavo PUBLIC english_texts)
endfunction()
