# How everything is compiled and linked.

set(CMAKE_CXX_STANDARD 17)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)

# Every room ends up in a loadable module, and only its version script exports.
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

find_program(TALVO_CCACHE ccache)
if(TALVO_CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # Relative paths: a clone in another folder then finds what this one compiled.
  set(CMAKE_CXX_COMPILER_LAUNCHER
    ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${TALVO_CCACHE})
endif()

add_compile_options(-Wall -Wextra -Wshadow -Wnon-virtual-dtor -Woverloaded-virtual -Wno-unused-parameter)
if(TALVO_WERROR)
  add_compile_options(-Werror)
endif()

if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # A "unique" symbol would keep a module in memory after dlclose.
  add_compile_options(-fno-gnu-unique)
endif()

add_compile_options(-fstack-protector-strong)
add_link_options(-Wl,-z,relro,-z,now)

if(TALVO_SANITIZE)
  add_compile_options(-fsanitize=${TALVO_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -O1)
  add_link_options(-fsanitize=${TALVO_SANITIZE})
  if(TALVO_SANITIZE MATCHES "address")
    # The leak check mistakes the place of a loaded module's thread-local variables at some addresses, and crashes. With
    # this they get no place of their own.
    add_compile_options(-ftls-model=initial-exec)
  endif()
elseif(NOT CMAKE_BUILD_TYPE STREQUAL "Debug")
  add_compile_options(-U_FORTIFY_SOURCE -D_FORTIFY_SOURCE=2)
endif()

include_directories(${PROJECT_SOURCE_DIR})
find_package(Threads REQUIRED)
