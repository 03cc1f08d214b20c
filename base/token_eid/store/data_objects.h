/// The token's data objects, each of which is one file of the card.
#pragma once

#include "base/token_eid/containers/stored_files.h"
#include "token/stores/data_shelf.h"

namespace eid {

class CCardAccess;

class CDataObjects final : public CDataShelf
{
public:
    CDataObjects(CP11CardToken& token, CCardAccess& card);

    /// Reads the card's data files. A damaged one is left out. It keeps its number, unless it was never finished.
    void initDataObjects();
    /// Appends the visible objects to the token's object list, and reads those that are unread. Without `all` the
    /// private ones forget their content.
    void updateDataObjects(bool all);

    /// Stores a copy in the file with the lowest free number.
    void pushDataObject(const CP11Object& object, CK_OBJECT_HANDLE* handle);
    /// False, and nothing written, when another program has made the file that is to be created.
    bool writeDataObject(const CP11Object& object, bool create);
    /// Deletes the file, then the object.
    void destroyDataObject(CP11Object& object);

private:
    bool loadDataObject(const std::string& name, CP11Object& object) override;
    /// Read: the object has its content. Forbidden: it is marked as private. Else it is as it was; the number of a
    /// missing or unfinished file is free.
    EFileState readContent(CP11Object& object);
    CSecureBytes readFile(const std::string& name) const override;

    CCardAccess& m_card;
};

} // namespace eid
