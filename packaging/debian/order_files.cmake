# CPack runs this on the finished package, and packs its files once more:
# - Without /usr/local and the folders in it that the product shares. With the package dpkg would remove those that are
#   empty, and a link in the place of /usr/local even when other software lies behind it.
# - In the order in which dpkg shall put them into their places; the script preinst relies on it.
execute_process(COMMAND_ERROR_IS_FATAL ANY WORKING_DIRECTORY ${CPACK_TEMPORARY_INSTALL_DIRECTORY} COMMAND sh -ec [[
  find ./usr/share/doc/talvo ./usr/share/talvo ./usr/local/lib/* ./usr/local/etc/vandor/* >files
  tar -czf data.tar.gz --no-recursion --owner=root:0 --group=root:0 --mode=go=rX -T files
  ar r "$0" data.tar.gz
]] ${CPACK_PACKAGE_FILES})
