# Libraries from the system, each as one target that the modules name in their LINKS.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(CURL REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(TBB REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(yaml-cpp REQUIRED)
find_package(roaring REQUIRED)
find_package(Protobuf REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

foreach(library IN ITEMS libdeflate libzstd liblz4 snappy libxxhash re2 oniguruma grpc++)
  pkg_check_modules(${library} REQUIRED IMPORTED_TARGET GLOBAL ${library})
endforeach()

find_program(KORVEL_GRPC_PLUGIN grpc_cpp_plugin REQUIRED)

find_library(KORVEL_STEMMER_LIBRARY stemmer REQUIRED)
add_library(korvel_stemmer INTERFACE)
target_link_libraries(korvel_stemmer INTERFACE ${KORVEL_STEMMER_LIBRARY})

# BLAKE3: an installed library where the distribution has one, else its official C sources, which
# Debian 12 ships in librust-blake3-dev.
find_library(KORVEL_BLAKE3_LIBRARY blake3)
find_path(KORVEL_BLAKE3_INCLUDE blake3.h)
if(KORVEL_BLAKE3_LIBRARY AND KORVEL_BLAKE3_INCLUDE)
  add_library(korvel_blake3 INTERFACE)
  target_link_libraries(korvel_blake3 INTERFACE ${KORVEL_BLAKE3_LIBRARY})
  target_include_directories(korvel_blake3 INTERFACE ${KORVEL_BLAKE3_INCLUDE})
else()
  file(GLOB blake3_folders /usr/share/cargo/registry/blake3-*/c)
  if(NOT blake3_folders)
    message(FATAL_ERROR "BLAKE3 not found: install libblake3-dev or librust-blake3-dev")
  endif()
  list(GET blake3_folders -1 blake3)
  add_library(korvel_blake3 STATIC
    ${blake3}/blake3.c ${blake3}/blake3_dispatch.c ${blake3}/blake3_portable.c
    ${blake3}/blake3_sse2_x86-64_unix.S ${blake3}/blake3_sse41_x86-64_unix.S
    ${blake3}/blake3_avx2_x86-64_unix.S ${blake3}/blake3_avx512_x86-64_unix.S)
  target_include_directories(korvel_blake3 SYSTEM PUBLIC ${blake3})
endif()
