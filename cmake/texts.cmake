# Joins the texts.en of all folders into the table of lintavo/ (lintavo/main.cpp says what it refuses). The tool names all
# that it read, so a changed text or source runs it again, and only a changed table is compiled.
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
