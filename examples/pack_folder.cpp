// Packs a folder, lists the archive and extracts it: pack_folder FOLDER ARCHIVE TARGET. It reads the password twice, a
// line each: to encrypt and to decrypt.

#include <Brimcore/archive/archive_factories.h>

#include <filesystem>
#include <iostream>

// A folder goes into a ZIP archive with AES-256, and saving it returns the reader that lists the
// entries and extracts them. Writer and reader share one context, whose listener answers a request
// for a password with the next line of standard input. The exit code compares the number of
// extracted items with what is in the folder.
struct PasswordReader : ZuCounted<ZuPasswordListener> {
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        std::string line;
        // The end of the input and an empty line both cancel; neither counts as an empty password.
        if (!std::getline(std::cin, line) || line.empty())
            return cancelled;
        password.assign(line.data(), line.size());
        return given;
    }
};

int main(int, char** argv)
try {
    ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
    context->setPasswordListener(makeObject<PasswordReader>());
    auto const writer = zuCreateArchiveFile(session, context, wideFromNative(argv[2]).c_str(), ZU_ARCHIVE_ZIP);
    // Set before addFile, which is given no item options of its own.
    writer->getItemOptions()->setEncryptMethod(ZU_ENCRYPT_AES_256, 0, 0);
    writer->addFile(context, wideFromNative(argv[1]).c_str(), nullptr, nullptr, nullptr, nullptr, ZuAddFlag::recurse);
    ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(context, 0);
    ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, true, ZU_SORT_FULL_NAME, 0);
    for (ZuString name; items->hasNext(); std::cout << nativeFromWide(name.view()) << '\n')
        items->next()->getFullName(name, nullptr, true);
    auto const done = reader->extractFilePattern(context, L"*", wideFromNative(argv[3]).c_str(), nullptr, nullptr,
                                                 nullptr, ZuExtractFileFlag::wholeTree);
    // The iterator leaves out the folder itself, hence the 1: two files and a subfolder make 3 + 1
    // = 4.
    return done == std::distance(std::filesystem::recursive_directory_iterator(argv[1]), {}) + 1 ? 0 : 1;
} catch (ZuException const& failure) {
    std::cerr << "Failed with status " << failure.getStatus() << '\n';
    return 1;
}
