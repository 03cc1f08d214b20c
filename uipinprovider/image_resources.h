/// The images that the program carries in itself.
#pragma once

#include <cstddef>
#include <wx/bitmap.h>

struct embedded_image
{
    const char* name;
    const unsigned char* data; // a PNG file
    size_t size;
};

// Made from images/ by the build.
extern const embedded_image kEmbeddedImages[];
extern const size_t kEmbeddedImageCount;

/// Empty for a name that no image has.
wxBitmap GetBitmapResource(const wxString& name);
