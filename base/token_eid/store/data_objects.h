/// The token's data objects, each of which is one file of the card.
#pragma once

#include "token/data_numbers.h"
#include "token/object_shelf.h"

class CP11CardToken;

namespace eid {

class CCardAccess;

/// A private object has its content only while the token is logged in; its handle stays. Failures are thrown as
/// CP11Exception. Whoever changes the card holds it, and has authenticated it.
class CDataObjects
{
public:
    CDataObjects(CP11CardToken& token, CCardAccess& card);

    /// Reads the card's data files. A damaged one is left out, and keeps its number.
    void initDataObjects();
    /// Appends the visible objects to the token's object list, and reads those that are unread. Without `all` the
    /// private ones forget their content.
    void updateDataObjects(bool all);
    /// The numbers of the files stay in use.
    void releaseDataObjects();
    /// For a card that has been emptied.
    void FreeAllNumbers() { m_numbers.FreeAll(); }

    /// Stores a copy in the file with the lowest free number.
    void pushDataObject(const CP11Object& object, CK_OBJECT_HANDLE* handle);
    void writeDataObject(const CP11Object& object, bool create);
    /// Deletes the file, then the object.
    void destroyDataObject(CP11Object& object);

private:
    void loadDataObject(const char* name);
    void removeDataObject(CP11Object& object);

    CP11CardToken& m_token;
    CCardAccess& m_card;
    CObjectShelf m_objects;
    CDataNumbers m_numbers;
};

} // namespace eid
