#include "uipinprovider/image_resources.h"

wxBitmap GetBitmapResource(const wxString& name)
{
    for (size_t i = 0; i < kEmbeddedImageCount; ++i)
        if (name == kEmbeddedImages[i].name)
            return wxBitmap::NewFromPNGData(kEmbeddedImages[i].data, kEmbeddedImages[i].size);
    return {};
}
