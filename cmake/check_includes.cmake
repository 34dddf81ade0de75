# Run by the build as a script: fails on an include that runs against the order of the modules or of
# a module's rooms, and on one from the product into a testing/ folder.
#
# SOURCE_ROOT is the folder of the modules, ORDER_FILE sets `modules` and `rooms_of_MODULE`.
cmake_minimum_required(VERSION 3.25)
include(${ORDER_FILE})

# Where a path under SOURCE_ROOT stands: its module's place in the order, and its room's within the
# module. The top of a module comes after all of its rooms.
function(place_of path module_place room_place)
  string(REPLACE "/" ";" folders ${path})
  list(POP_BACK folders)
  list(POP_FRONT folders module room)
  list(FIND modules "${module}" place)
  set(${module_place} ${place} PARENT_SCOPE)
  if(room)
    list(FIND rooms_of_${module} ${room} place)
  else()
    list(LENGTH rooms_of_${module} place)
  endif()
  set(${room_place} ${place} PARENT_SCOPE)
endfunction()

file(GLOB_RECURSE files RELATIVE ${SOURCE_ROOT} ${SOURCE_ROOT}/*.h ${SOURCE_ROOT}/*.cc)
foreach(file IN LISTS files)
  place_of(${file} module room)
  set(product TRUE)
  if(file MATCHES "/testing/|(_test|/test_main)\\.cc$")
    set(product FALSE)
  elseif(room EQUAL -1)
    message(SEND_ERROR "src/${file} lies in a folder that its module does not list as a room")
  endif()

  file(STRINGS ${SOURCE_ROOT}/${file} lines REGEX "^#(include|define [A-Z_]+) \".*\\.h\"")
  foreach(line IN LISTS lines)
    string(REGEX REPLACE "^[^\"]*\"([^\"]*)\".*" "\\1" header "${line}")
    place_of(${header} used_module used_room)
    set(fault)
    if(used_module EQUAL -1)
      # Generated code.
    elseif(used_module GREATER module)
      set(fault "its module comes later")
    elseif(product AND header MATCHES "/testing/")
      set(fault "that is for tests only")
    elseif(product AND used_module EQUAL module AND used_room GREATER room)
      set(fault "its room comes later")
    endif()
    if(fault)
      message(SEND_ERROR "src/${file} must not include src/${header}: ${fault}")
    endif()
  endforeach()
endforeach()
