# What an edition installs. The steps that run while installing are in install_steps.cmake.

# talvo_install_step(function argument...): calls a function of install_steps.cmake while installing.
function(talvo_install_step step)
  list(JOIN ARGN "]] [[" arguments)
  install(CODE "
    include([[${PROJECT_BINARY_DIR}/generated/install_steps.cmake]])
    ${step}([[${arguments}]])")
endfunction()
configure_file(${CMAKE_CURRENT_LIST_DIR}/install_steps.cmake generated/install_steps.cmake @ONLY)
talvo_install_step(talvo_make_folder ${CMAKE_INSTALL_LIBDIR})

# talvo_install_settings(file): a sample of packaging/config.
function(talvo_install_settings file)
  talvo_install_step(talvo_put_settings ${PROJECT_SOURCE_DIR}/packaging/config/${file})
endfunction()

# talvo_install_edition(module PIN_PROGRAM target SETTINGS file): a card module, its PIN program, the signatures of both,
# and its sample settings. The module looks for the program beside itself and under its own name, and the program looks
# for its catalogues in the same way.
function(talvo_install_edition module)
  cmake_parse_arguments(EDITION "" "PIN_PROGRAM;SETTINGS" "" ${ARGN})
  talvo_install_step(talvo_put_binary FILE $<TARGET_FILE:${module}> lib${module}.so SIGNED)
  talvo_install_step(talvo_put_binary PROGRAM $<TARGET_FILE:${EDITION_PIN_PROGRAM}> ${module} SIGNED)
  get_target_property(languages pin_dialog_catalogs LANGUAGES)
  foreach(language ${languages})
    set(folder ${CMAKE_INSTALL_LIBDIR}/locale/${language}/LC_MESSAGES)
    talvo_install_step(talvo_make_folder ${folder})
    install(FILES ${PROJECT_BINARY_DIR}/uipinprovider/locale/${language}/LC_MESSAGES/uipinprovider.mo
      DESTINATION ${folder} RENAME ${module}.mo)
  endforeach()
  talvo_install_settings(${EDITION_SETTINGS})

  # This target builds all that installing needs, and no tests.
  add_dependencies(product ${module} ${EDITION_PIN_PROGRAM} pin_dialog_catalogs)
endfunction()
add_custom_target(product)
