/// A token's data objects, each of which is one file of the card, and the numbers of those files.
#pragma once

#include "token/objects/object_shelf.h"
#include "token/stores/data_numbers.h"
#include "token/stores/known_content.h"

#include <functional>
#include <map>

class CP11CardToken;

/// A card's class reads and writes the files. A private object has its content only while the token is logged in. Its
/// handle stays as long as its file holds the same. Failures are thrown as CP11Exception. Whoever changes the card
/// holds it, and has authenticated it.
class CDataShelf
{
public:
    void releaseDataObjects();

protected:
    /// New files get numbers below `fileCount`.
    CDataShelf(CP11CardToken& token, unsigned fileCount);
    ~CDataShelf() = default;

    /// Gives an object that has only its file's name what the card tells of it; false leaves the object out.
    [[nodiscard]] virtual bool loadDataObject(const std::string& name, CP11Object& object) = 0;
    /// Nothing for a missing or damaged file; CKR_DEVICE_ERROR when the card does not tell.
    virtual CSecureBytes readFile(const std::string& name) const = 0;

    /// Takes one name of the card's directory. A data file keeps its number, even when its object is left out.
    void loadFile(const std::string& name);
    /// ForgetContent, with all that is remembered of it here but a digest.
    void forgetContent(CP11Object& object);
    /// ShowObject, under a new handle when another program has put another content into the file: nobody has meant that
    /// by the old one.
    void showObject(CP11Object& object);
    /// Runs the steps that give the object's file this content, or that delete it. CKR_OBJECT_HANDLE_INVALID when
    /// another program has changed or deleted it, or has given its name to another object. An object whose file can't
    /// be read at all can be destroyed.
    void changeFile(const CP11Object& object, CByteRun next, const std::function<void()>& write);
    /// Takes in a new object under the lowest free number, and returns its handle. `create` makes the object with its
    /// file; it gives null when another program has made a file of that number, and gets the next one.
    CK_OBJECT_HANDLE addNew(const std::function<std::unique_ptr<CP11Object>(unsigned number)>& create);
    /// Takes the object out of the token's object list, and deletes it.
    void removeDataObject(CP11Object& object);

    CP11CardToken& m_token;
    CObjectShelf m_objects;
    CDataNumbers m_numbers;
    std::map<std::string, CKnownContent> m_knownFiles; // only while an object has the content

private:
    std::map<std::string, CKnownContent> m_formerFiles; // digests of what was known
};

/// All that a card tells of a file for which it wants a login.
void MarkAsPrivateFile(CP11Object& object);
