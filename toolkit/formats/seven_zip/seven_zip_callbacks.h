// What the plug-in asks for while it opens an archive or takes items out of it. It may ask from threads of its own, and
// what is thrown here comes out of the bridge's function again.

#pragma once

#include "archive/extract/extraction_pass.h"
#include "crypto/encrypted_data/password_cache.h"

#include <Brimcore/codecs/seven_zip_bridge.h>

class SevenZipArchiveItem;
class SevenZipExtractArchive;

namespace SevenZipStatus {

inline constexpr unsigned int failed = 1425;
inline constexpr unsigned int damagedData = 1426;
inline constexpr unsigned int unsupportedMethod = 1427;

} // namespace SevenZipStatus

// For the password listener.
namespace SevenZipPasswordReason {

inline constexpr unsigned int item = 0x01;
inline constexpr unsigned int directory = 0x11;

} // namespace SevenZipPasswordReason

// The data, as the plug-in reads and writes them; the last parameter is a ZuStream.
std::uint32_t readZuStreamCB(void* buffer, std::uint32_t size, void* stream);
void seekZuStreamCB(std::int64_t offset, std::uint32_t origin, std::uint64_t* position, void* stream);
std::uint32_t writeZuStreamCB(void const* data, std::uint32_t size, void* stream);

// The password for the items of an archive. One that opened an item is remembered in the context; the user is asked
// when there is none, or when the last one was wrong.
class SevenZipPassword {
public:
    SevenZipPassword(SevenZipExtractArchive& reader, ZuArchiveContext* context) : reader_(reader), context_(context) {}

    // As zuSevenZipCallbacks::getPassword.
    int get(wchar_t* buffer, unsigned long capacity);

    void accept();
    // True when the user hasn't been asked yet.
    bool reject();

private:
    enum class Origin { none, cache, user };

    ZuPtr<PasswordCache> cache() const;

    SevenZipExtractArchive& reader_;
    ZuArchiveContext* const context_;
    SimpleSecureBuffer password_;
    Origin origin_ = Origin::none;
    bool isWrong_ = false;
};

// The steps that don't occur in every kind of work.
class SevenZipCallback : public zuSevenZipCallbacks {
public:
    int getPassword(wchar_t*, unsigned long) override { return ZuSevenZipStatus::notThisFormat; }
    int setOperationResult(int) override { return ZuSevenZipStatus::ok; }
    int setStream(unsigned int, int) override { return withoutStream; }
    unsigned int getCount() override { return 0; }
    zu_read_func* getReadBuf(void** parameter) override;
    zu_seek_func* getSeekBuf(void** parameter) override;
    zu_write_func* getWriteBuf(void** parameter) override;

protected:
    static constexpr int withoutStream = 1;
};

class SevenZipOpenCallback final : public SevenZipCallback {
public:
    SevenZipOpenCallback(SevenZipExtractArchive& reader, ZuArchiveContext* context, ZuStream* archive)
        : reader_(reader), context_(context), archive_(archive)
    {
    }

    // Whether the archive asked for a password and got none.
    bool lacksPassword() const { return lacksPassword_; }

    int getPassword(wchar_t* buffer, unsigned long capacity) override;
    zu_read_func* getReadBuf(void** parameter) override;
    zu_seek_func* getSeekBuf(void** parameter) override;

private:
    SevenZipExtractArchive& reader_;
    ZuArchiveContext* const context_;
    ZuStream* const archive_;
    bool lacksPassword_ = false;
};

// Takes one item into a temporary file.
class SevenZipExtractSingleCallback final : public SevenZipCallback {
public:
    SevenZipExtractSingleCallback(SevenZipExtractArchive& reader, SevenZipArchiveItem& item, SevenZipPassword& password)
        : reader_(reader), item_(item), password_(password)
    {
    }

    // The item's status.
    unsigned int getResult() const { return result_; }
    // Stands at its start.
    ZuStream* getData() { return data_; }

    int getPassword(wchar_t* buffer, unsigned long capacity) override { return password_.get(buffer, capacity); }
    int setStream(unsigned int index, int askExtractMode) override;
    int setOperationResult(int result) override;
    zu_write_func* getWriteBuf(void** parameter) override;

private:
    SevenZipExtractArchive& reader_;
    SevenZipArchiveItem& item_;
    SevenZipPassword& password_;
    ZuPtr<ZuStream> data_;
    // In a solid archive the plug-in also tells of the items in front.
    bool isAtItem_ = false;
    unsigned int result_ = SevenZipStatus::failed;
};

// Leads a caller's function through all items.
class SevenZipExtractCallback final : public SevenZipCallback {
public:
    SevenZipExtractCallback(SevenZipExtractArchive& reader, ZuArchiveContext* context, ZuExtractCallback* callback,
                            void* userData)
        : reader_(reader), pass_{context, callback, userData}, password_(reader, context)
    {
    }

    // Ends the item that the plug-in didn't come to the end of.
    void abandonItem(unsigned int status);
    // Whether the caller's function wanted no more.
    bool isFinished() const { return isFinished_; }

    int getPassword(wchar_t* buffer, unsigned long capacity) override { return password_.get(buffer, capacity); }
    int setStream(unsigned int index, int askExtractMode) override;
    int setOperationResult(int result) override;
    // How many items have ended.
    unsigned int getCount() override { return pass_.count; }
    zu_write_func* getWriteBuf(void** parameter) override;

private:
    void endItem(unsigned int result);
    void write(void const* data, unsigned int size);

    SevenZipExtractArchive& reader_;
    ExtractionPass pass_;
    SevenZipPassword password_;
    SevenZipArchiveItem* item_ = nullptr;
    ZuPtr<ZuStream> target_;
    unsigned int targetStatus_ = 0;
    bool isOpen_ = false;
    bool isFinished_ = false;
};
