# All that the thread sanitizer runs, and so all that is built for it.
add_custom_target(concurrent_tests)

# korvel_module(NAME [DEPENDS module...] [LINKS target...] [ROOMS folder...] [SHARDS n] [CONCURRENT])
#
# One static library from the sources in src/NAME, and one test binary from its *_test.cc. A module
# that needs a main of its own for its tests has it in test_main.cc. SHARDS splits a long test binary
# into that many ctest entries; CONCURRENT marks the tests that also run under the thread sanitizer.
#
# ROOMS are the module's sub-folders, lowest first: each may include only those before it. What lies
# in testing/ is no part of the library; tests and benchmarks get it by linking korvel_NAME_testing.
function(korvel_module name)
  cmake_parse_arguments(ARG "CONCURRENT" "SHARDS" "DEPENDS;LINKS;ROOMS" ${ARGN})
  set(folder ${CMAKE_SOURCE_DIR}/src/${name})
  set_property(GLOBAL APPEND_STRING PROPERTY KORVEL_ORDER
    "list(APPEND modules ${name})\nset(rooms_of_${name} ${ARG_ROOMS})\n")
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cc)
  file(GLOB fixtures ${folder}/testing/*.cc)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "/${name}/testing/")
  list(FILTER sources EXCLUDE REGEX "(_test|/test_main|/main)\\.cc$")
  list(FILTER tests INCLUDE REGEX "(_test|/test_main)\\.cc$")

  set(links ${ARG_LINKS})
  set(fixture_links korvel_${name} GTest::gmock)
  foreach(module IN LISTS ARG_DEPENDS)
    if(NOT TARGET korvel_${module})
      message(FATAL_ERROR "${name} may use only modules declared before it, not ${module}")
    endif()
    list(APPEND links korvel_${module})
    list(APPEND fixture_links korvel_${module}_testing)
  endforeach()

  korvel_library(korvel_${name} "${sources}" ${links} Threads::Threads)
  korvel_library(korvel_${name}_testing "${fixtures}" ${fixture_links})

  if(tests)
    korvel_test(${name}_test "${tests}" "${ARG_SHARDS}" "${ARG_CONCURRENT}")
    target_link_libraries(${name}_test PRIVATE korvel_${name}_testing)
  endif()
endfunction()

# korvel_library(TARGET SOURCES link...): a static library, or just its links if it has no sources.
function(korvel_library target sources)
  if(sources)
    set(scope PUBLIC)
    add_library(${target} STATIC ${sources})
  else()
    set(scope INTERFACE)
    add_library(${target} INTERFACE)
  endif()
  target_include_directories(${target} ${scope} ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(${target} ${scope} ${ARGN})
endfunction()

# korvel_check_includes(): makes every build prove the order of the modules declared so far.
function(korvel_check_includes)
  get_property(order GLOBAL PROPERTY KORVEL_ORDER)
  set(order_file ${CMAKE_BINARY_DIR}/module_order.cmake)
  file(CONFIGURE OUTPUT ${order_file} CONTENT "${order}")
  file(GLOB_RECURSE files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*.h ${CMAKE_SOURCE_DIR}/src/*.cc)
  set(script ${CMAKE_SOURCE_DIR}/cmake/check_includes.cmake)
  add_custom_command(
    OUTPUT includes_checked
    COMMAND ${CMAKE_COMMAND} -DSOURCE_ROOT=${CMAKE_SOURCE_DIR}/src -DORDER_FILE=${order_file}
            -P ${script}
    COMMAND ${CMAKE_COMMAND} -E touch includes_checked
    DEPENDS ${files} ${order_file} ${script}
    COMMENT "Checking the order of includes" VERBATIM)
  add_custom_target(check_includes ALL DEPENDS includes_checked)
  add_dependencies(korva check_includes)
endfunction()

# korvel_test(TARGET SOURCES SHARDS CONCURRENT): a GoogleTest binary and its ctest entries.
function(korvel_test target sources shards concurrent)
  add_executable(${target} ${sources})
  if(sources MATCHES "test_main\\.cc")
    target_link_libraries(${target} PRIVATE GTest::gmock)
  else()
    target_link_libraries(${target} PRIVATE GTest::gmock_main)
  endif()
  if(concurrent)
    add_dependencies(concurrent_tests ${target})
  endif()
  if(NOT shards)
    set(shards 1)
  endif()
  math(EXPR last "${shards} - 1")
  foreach(shard RANGE ${last})
    set(entry ${target})
    if(shards GREATER 1)
      set(entry ${target}_${shard})
    endif()
    add_test(NAME ${entry} COMMAND ${target} --gtest_brief=1)
    set_tests_properties(${entry} PROPERTIES
      TIMEOUT 1200
      ENVIRONMENT "GTEST_TOTAL_SHARDS=${shards};GTEST_SHARD_INDEX=${shard}")
    if(concurrent)
      set_tests_properties(${entry} PROPERTIES LABELS concurrent)
    endif()
  endforeach()
endfunction()
