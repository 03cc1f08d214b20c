# One folder, one library. A room takes in every source file of its folder, so that a new file needs no list. A
# subfolder with a CMakeLists.txt is a target of its own.

# talvo_room(name [OBJECT] [EXCEPT file...] [LIBS library...]): the static library of this folder, without the files that are a
# target of their own. Files that replace those of a variant/ folder need OBJECT: the linker would pass over a library.
# Objects are not passed on, so each deliverable names such a room itself.
function(talvo_room name)
  cmake_parse_arguments(ROOM "OBJECT" "" "EXCEPT;LIBS" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  list(TRANSFORM ROOM_EXCEPT PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  list(REMOVE_ITEM sources ${ROOM_EXCEPT})
  file(GLOB others CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(other ${others})
    get_filename_component(other ${other} DIRECTORY)
    list(FILTER sources EXCLUDE REGEX "^${other}/")
  endforeach()
  set(kind STATIC)
  if(ROOM_OBJECT)
    set(kind OBJECT)
  endif()
  if(sources)
    add_library(${name} ${kind} ${sources})
    target_link_libraries(${name} PUBLIC ${ROOM_LIBS})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${ROOM_LIBS})
  endif()
endfunction()

# talvo_module(name SOURCES file... LIBS library... [EXPORTS name...]): a loadable PKCS#11 module that exports the 68
# functions, the further names, and nothing else.
function(talvo_module name)
  cmake_parse_arguments(MODULE "" "" "SOURCES;LIBS;EXPORTS" ${ARGN})
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${name}.map)
  talvo_export_script(${script} ${MODULE_EXPORTS})
  add_library(${name} MODULE ${MODULE_SOURCES})
  set_target_properties(${name} PROPERTIES PREFIX lib LINK_DEPENDS ${script})
  target_link_libraries(${name} PRIVATE ${MODULE_LIBS})
  # The module's own functions stand in its function list, even when the program has others of the same names: the
  # proxy's, for example.
  target_link_options(${name} PRIVATE
    -Wl,--version-script=${script} -Wl,--exclude-libs,ALL -Wl,-Bsymbolic-functions)
  if(NOT TALVO_SANITIZE)
    target_link_options(${name} PRIVATE -Wl,-z,defs)
  endif()
endfunction()

# talvo_tests(name [LIBS library...]): one test program of every source file of this folder.
function(talvo_tests name)
  cmake_parse_arguments(TESTS "" "TIMEOUT" "LIBS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  if(sources AND TARGET GTest::gmock)
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE ${TESTS_LIBS} GTest::gmock GTest::gtest_main)
    if(NOT TESTS_TIMEOUT)
      set(TESTS_TIMEOUT 120)
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT ${TESTS_TIMEOUT})
  endif()
endfunction()

# talvo_export_script(file [name...]): a version script that exports the 68 PKCS#11 functions, and the names given.
function(talvo_export_script script)
  set(table ${PROJECT_SOURCE_DIR}/pkcs11/api/function_table.def)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${table})
  file(STRINGS ${table} rows REGEX "^P11_FUNCTION")
  list(TRANSFORM rows REPLACE "^P11_FUNCTION.([A-Za-z_]+).*" "\\1")
  list(JOIN rows "; " functions)
  list(JOIN ARGN "; " others)
  if(others)
    string(APPEND functions "; ${others}")
  endif()
  file(CONFIGURE OUTPUT ${script} CONTENT "V0.1 { global: ${functions}; local: *; };\n")
endfunction()
