#include "uipinprovider/main_app.h"

wxIMPLEMENT_APP(wxMainApp);
