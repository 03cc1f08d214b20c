# cmake -DOUTPUT=file.cpp "-DIMAGES=a.png;b.png" -P embed_images.cmake: the table that image_resources.h declares.
set(arrays "")
set(rows "")
foreach(image ${IMAGES})
  get_filename_component(name ${image} NAME)
  string(MAKE_C_IDENTIFIER ${name} variable)
  file(READ ${image} bytes HEX)
  string(REGEX REPLACE "(..)" "0x\\1," bytes "${bytes}")
  string(APPEND arrays "static const unsigned char ${variable}[] = {${bytes}};\n")
  string(APPEND rows "    {\"${name}\", ${variable}, sizeof ${variable}},\n")
endforeach()
file(WRITE ${OUTPUT} "#include \"uipinprovider/image_resources.h\"\n\n${arrays}\n"
  "const embedded_image kEmbeddedImages[] = {\n${rows}};\n"
  "const size_t kEmbeddedImageCount = sizeof kEmbeddedImages / sizeof kEmbeddedImages[0];\n")
