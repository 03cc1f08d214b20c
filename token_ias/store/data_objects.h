/// The token's data objects, each of which is one file of the card.
#pragma once

#include "token/data_numbers.h"
#include "token/object_shelf.h"

class CCardAccess;
class CP11CardToken;

/// A private object has its content only while the token is logged in; its handle stays. Failures are thrown as
/// CP11Exception. Whoever changes the card holds it, and has authenticated it.
class CDataObjects
{
public:
    CDataObjects(CP11CardToken& token, CCardAccess& card);

    /// Reads the card's data files. One that can't be read is left out.
    void initDataObjects();
    /// Appends the visible objects to the token's object list. With `all` the private ones are read from the card
    /// first; without it they forget their content.
    void updateDataObjects(bool all);
    /// The numbers of the files stay in use.
    void releaseDataObjects();

    /// Stores a copy in the file with the lowest free number.
    void pushTokenDataObject(const CP11Object& object, CK_OBJECT_HANDLE* handle, const char* containerName);
    void writeTokenDataObject(const CP11Object& object, bool create);
    /// Deletes the file, then the object.
    void destroyDataObject(CP11Object& object);
    /// Once all objects are destroyed: deletes the data files that were left out because they can't be read.
    void destroyRemainingFiles();

    [[nodiscard]] std::vector<CP11Object*> GetObjects() const { return m_objects.GetObjects(); }

private:
    void loadDataObject(const std::string& name);
    void deleteDataFile(const std::string& name);
    void removeDataObject(CP11Object& object);

    CP11CardToken& m_token;
    CCardAccess& m_card;
    CObjectShelf m_objects;
    CDataNumbers m_numbers;
};
