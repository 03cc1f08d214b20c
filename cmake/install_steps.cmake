# The steps that run while installing. Configuring puts the settings of the build between the "at" signs.

set(talvo_modules [[@CMAKE_INSTALL_LIBDIR@]])
set(talvo_settings [[@CMAKE_INSTALL_SYSCONFDIR@/vandor]])
cmake_path(ABSOLUTE_PATH talvo_modules BASE_DIRECTORY "${CMAKE_INSTALL_PREFIX}/")
cmake_path(ABSOLUTE_PATH talvo_settings BASE_DIRECTORY "${CMAKE_INSTALL_PREFIX}/")

# Makes a folder that everybody can read, whatever the umask is. Those that are there keep their modes, but for the
# product's own.
function(talvo_make_folder folder)
  cmake_path(ABSOLUTE_PATH folder BASE_DIRECTORY "${CMAKE_INSTALL_PREFIX}/")
  cmake_path(GET folder PARENT_PATH parent)
  cmake_path(IS_PREFIX talvo_settings "${folder}" is_own)
  if(NOT folder STREQUAL parent AND (is_own OR NOT EXISTS "$ENV{DESTDIR}${folder}"))
    talvo_make_folder("${parent}")
    file(INSTALL DESTINATION "${folder}" TYPE DIRECTORY FILES "")
  endif()
endfunction()

# Sample settings never replace somebody's own. They are not in the list of installed files, so uninstalling keeps them.
# They get their name when they are whole: what a full disk leaves of them must not be taken for somebody's own.
function(talvo_put_settings sample)
  cmake_path(GET sample FILENAME name)
  set(settings "$ENV{DESTDIR}${talvo_settings}/${name}")
  if(EXISTS "${settings}" OR IS_SYMLINK "${settings}")
    message(STATUS "Keeping: ${settings}")
  else()
    message(STATUS "Installing: ${settings}")
    talvo_make_folder("${talvo_settings}")
    file(INSTALL "${sample}" DESTINATION "${talvo_settings}" MESSAGE_NEVER RENAME "${name}.new")
    file(RENAME "${settings}.new" "${settings}")
  endif()
endfunction()

# Signs a new file and gives it its name. Programs that start meanwhile must find a signature that fits, or they miss
# cards. The proxy looks for it in the folder of signatures, beside the file, and in the folder again. So the new one lies
# beside the file until it has taken the place of the former one in the folder. Without the private key this notes the
# command for talvo_tell_the_rest.
function(talvo_put_signed new file signature)
  set(script [[@PROJECT_SOURCE_DIR@/scripts/sign-module.sh]])
  set(build [[@PROJECT_BINARY_DIR@]])
  set(key [[@TALVO_PRIVATE_KEY@]])
  if(key STREQUAL "")
    set_property(GLOBAL APPEND_STRING PROPERTY talvo_left_to_do
      "\n  '${script}' '${build}' \"$KEY\" '${file}' '${signature}'")
    file(RENAME "${new}" "${file}")
    return()
  endif()
  message(STATUS "Signing: ${signature}")
  cmake_path(GET file FILENAME name)
  execute_process(COMMAND "${script}" "${build}" "${key}" "${new}" "${file}.sig" "${name}" RESULT_VARIABLE failure)
  if(failure)
    file(REMOVE "${new}")
    message(FATAL_ERROR "${file} can't be signed: ${failure}")
  endif()
  file(RENAME "${new}" "${file}")
  file(COPY_FILE "${file}.sig" "${signature}.new")
  file(RENAME "${signature}.new" "${signature}")
  file(REMOVE "${file}.sig")
endfunction()

# Installs a built file under the name; the type is FILE or PROGRAM. A program that loads the file while it is being written
# would crash. So it is written beside its place, and a rename puts it there. SIGNED after the name also has it signed.
function(talvo_put_binary type built name)
  set(file "${talvo_modules}/${name}")
  set(new "$ENV{DESTDIR}${file}.new")
  set(installed ${CMAKE_INSTALL_MANIFEST_FILES} "${file}")
  message(STATUS "Installing: $ENV{DESTDIR}${file}")
  file(INSTALL DESTINATION "${talvo_modules}" TYPE ${type} MESSAGE_NEVER RENAME "${name}.new" FILES "${built}")
  # The proxy hashes each card module at every start of a program, and a module does so with its PIN program. Debugging
  # information would make them ten times as large; it stays in the build folder.
  if(NOT IS_SYMLINK "${new}")
    execute_process(COMMAND [[@CMAKE_STRIP@]] --strip-debug "${new}" RESULT_VARIABLE failure)
    if(failure)
      file(REMOVE "${new}")
      message(FATAL_ERROR "The debugging information of ${built} can't be left out: ${failure}")
    endif()
  endif()
  if("${ARGN}" STREQUAL "SIGNED")
    set(signature "${talvo_settings}/sigs/x64/${name}.sig")
    list(APPEND installed "${signature}")
    talvo_make_folder("${talvo_settings}/sigs/x64")
    talvo_put_signed("${new}" "$ENV{DESTDIR}${file}" "$ENV{DESTDIR}${signature}")
  else()
    file(RENAME "${new}" "$ENV{DESTDIR}${file}")
  endif()
  set(CMAKE_INSTALL_MANIFEST_FILES "${installed}" PARENT_SCOPE)
endfunction()

# The last step tells what whoever installs must know.
function(talvo_tell_the_rest test_keys_line)
  if(NOT test_keys_line STREQUAL "")
    message(STATUS "${test_keys_line}")
  endif()
  if(NOT talvo_settings STREQUAL "/usr/local/etc/vandor")
    message(STATUS "The modules read settings and signatures only in /usr/local/etc/vandor: link it to ${talvo_settings}.")
  endif()
  get_property(commands GLOBAL PROPERTY talvo_left_to_do)
  if(commands)
    message(STATUS "Nothing is signed yet, so no PIN dialog opens and the proxy stays empty. "
      "Set KEY to the file of the private key, and run with the rights of this installation:${commands}")
  endif()
endfunction()
