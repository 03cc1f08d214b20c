/// The token's data objects, each of which is one file of the card.
#pragma once

#include "token/stores/data_shelf.h"

class CCardAccess;

class CDataObjects final : public CDataShelf
{
public:
    CDataObjects(CP11CardToken& token, CCardAccess& card);

    /// Reads the card's data files. One that can't be read is left out.
    void initDataObjects();
    /// Appends the visible objects to the token's object list. With `all` the private ones are read from the card
    /// first; without it they forget their content.
    void updateDataObjects(bool all);

    /// Stores a copy in the file with the lowest free number.
    void pushTokenDataObject(const CP11Object& object, CK_OBJECT_HANDLE* handle, const char* containerName);
    /// False, and nothing written, when another program has made the file that is to be created.
    bool writeTokenDataObject(const CP11Object& object, bool create);
    /// Deletes the file, then the object.
    void destroyDataObject(CP11Object& object);
    /// Once all objects are destroyed: deletes the data files that were left out because they can't be read.
    void destroyRemainingFiles();

    [[nodiscard]] std::vector<CP11Object*> GetObjects() const { return m_objects.GetObjects(); }

private:
    bool loadDataObject(const std::string& name, CP11Object& object) override;
    /// When that fails the object stays without content, and is read again at the next login. False when the card
    /// denies that it has the file: another program has deleted it, or a reset has selected another applet.
    [[nodiscard]] bool readContent(CP11Object& object);
    CSecureBytes readFile(const std::string& name) const override;
    void deleteDataFile(const std::string& name);

    CCardAccess& m_card;
};
