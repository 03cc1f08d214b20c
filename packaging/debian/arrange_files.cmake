# CPack runs this when it has installed the product into a folder of its own, before it packs that folder.
set(folder ${CPACK_TEMPORARY_INSTALL_DIRECTORY}/usr)
file(GLOB signatures ${folder}/local/etc/vandor/sigs/x64/*.sig)
if(NOT signatures)
  message(FATAL_ERROR "This build knows only the public half of its signing key, and a package must not hold unsigned "
    "modules. Name the file of the private key, then make the package again:\n"
    "  cmake --preset release -DTALVO_SIGNING_KEY=FILE")
endif()

# The script postinst puts the sample settings into their place, because dpkg would ask about changed ones. The script
# preinst tells what the second copy of the signatures is for.
file(GLOB samples ${folder}/local/etc/vandor/*.cfg)
file(COPY ${samples} ${signatures} DESTINATION ${folder}/share/talvo)
file(REMOVE ${samples})
file(COPY ${CMAKE_CURRENT_LIST_DIR}/copyright DESTINATION ${folder}/share/doc/talvo)

if(CPACK_TEST_KEYS_LINE)
  message("${CPACK_TEST_KEYS_LINE}")
endif()
