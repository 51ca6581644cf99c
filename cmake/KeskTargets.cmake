# One library per folder. Its headers are included by their whole path, such as "db/sql/text/dump.h",
# and only by the targets that link it: including from a folder that one doesn't stand on fails to
# build.

# kesk_folder(<name> [STANDS_ON <target>...] [TEST_NEEDS <target>...])
# Builds all *.cpp of the current folder into the static library <name>, and all its *_test.cpp into
# the program <name>_test.
function(kesk_folder name)
  cmake_parse_arguments(ARG "" "" "STANDS_ON;TEST_NEEDS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  if(tests)
    list(REMOVE_ITEM sources ${tests})
  endif()

  set(reach ${CMAKE_BINARY_DIR}/reach/${name})
  cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${PROJECT_SOURCE_DIR}
    OUTPUT_VARIABLE folder)
  cmake_path(GET folder PARENT_PATH parent)
  file(MAKE_DIRECTORY ${reach}/${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${reach}/${folder} SYMBOLIC)

  if(sources)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${reach})
    target_link_libraries(${name} PUBLIC ${ARG_STANDS_ON})
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${reach})
    target_link_libraries(${name} INTERFACE ${ARG_STANDS_ON})
  endif()

  if(tests)
    kesk_test(${name}_test SOURCES ${tests} NEEDS ${name} ${ARG_TEST_NEEDS})
  endif()
endfunction()

# kesk_test(<name> SOURCES <file>... [NEEDS <target>...])
# Checked builds run with the same settings on every machine. They don't search for leaks: an emulator
# can't, and things that live as long as the process would be found. What scripts leave behind is
# counted by the host. Freed memory kept back for checks must leave enough addresses.
function(kesk_test name)
  cmake_parse_arguments(ARG "" "" "SOURCES;NEEDS" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_NEEDS} GTest::gtest GTest::gtest_main)
  target_link_options(${name} PRIVATE -fno-lto)
  add_test(NAME ${name} COMMAND ${name})
  set_tests_properties(${name} PROPERTIES TIMEOUT 600
    ENVIRONMENT ASAN_OPTIONS=detect_leaks=0:quarantine_size_mb=32)
endfunction()

# kesk_plugin(<name> STANDS_ON <target>... [EXPORTS <file>])
# A shared library for the host that exports what the version script names, and nothing else: all
# plug-ins carry the same glue, which must not be merged in one process. It lands in
# <build>/plugins/<name>.so. The folder's *_test.cpp form the program <name>_test, together with the
# plug-in's sources.
function(kesk_plugin name)
  cmake_parse_arguments(ARG "" "EXPORTS" "STANDS_ON" ${ARGN})
  if(NOT ARG_EXPORTS)
    set(ARG_EXPORTS ${PROJECT_SOURCE_DIR}/cmake/plugin.exports)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  if(tests)
    list(REMOVE_ITEM sources ${tests})
  endif()
  add_library(${name} MODULE ${sources})
  target_link_libraries(${name} PRIVATE ${ARG_STANDS_ON})
  # Nothing in a plug-in calls its entry point, so the linker must be told to take it from the glue.
  target_link_options(${name} PRIVATE -Wl,--undefined=KeskPluginMain -Wl,-Bsymbolic
    -Wl,--version-script=${ARG_EXPORTS})
  set_target_properties(${name} PROPERTIES PREFIX "" LINK_DEPENDS ${ARG_EXPORTS}
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/plugins)

  if(tests)
    kesk_test(${name}_test SOURCES ${tests} ${sources} NEEDS ${ARG_STANDS_ON})
  endif()
endfunction()
