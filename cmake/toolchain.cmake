# Compiler flags of the whole tree. Results must be the same on every machine, hence no contraction
# of floating-point expressions and no -march: hot loops pick faster variants at run time.
add_compile_options(
  -ffp-contract=off
  $<$<COMPILE_LANGUAGE:CXX>:-Wall>
  $<$<COMPILE_LANGUAGE:CXX>:-Wextra>
  # g++ 12 sees overlaps in std::string's own code where there are none.
  $<$<COMPILE_LANGUAGE:CXX>:-Wno-restrict>)

if(KORVEL_WERROR)
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Werror>)
endif()

# g++ 12 loses track of what optionals and variants hold, and warns falsely.
add_compile_options(-Wno-maybe-uninitialized)

if(CMAKE_BUILD_TYPE STREQUAL "Debug")
  add_compile_definitions(KORVEL_DEBUG_CHECKS)
else()
  # Where it inlines fmt's parser of formats, it sees an overflow that can't happen.
  add_compile_options(-Wno-stringop-overflow)
endif()

if(KORVEL_SANITIZE)
  add_compile_options(-fsanitize=${KORVEL_SANITIZE} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${KORVEL_SANITIZE})
  if(KORVEL_SANITIZE MATCHES "undefined")
    add_compile_options(-fno-sanitize-recover=undefined)
  endif()
endif()

find_program(KORVEL_CCACHE ccache)
if(KORVEL_CCACHE)
  # With paths that begin at the tree's root, a clone finds what another one compiled.
  add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
  set(CMAKE_C_COMPILER_LAUNCHER
    ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} ${KORVEL_CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_C_COMPILER_LAUNCHER})
endif()

find_program(KORVEL_MOLD mold)
if(KORVEL_MOLD)
  add_link_options(-fuse-ld=mold)
endif()
