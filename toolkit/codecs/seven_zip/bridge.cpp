/*
 * Loads the 7z plug-in at run time and lets a host list and unpack archives through plain
 * functions on a handle. The handle leads to a Context, which zuSevenZipOpen makes,
 * zuSevenZipLoadDirectory gives an archive, and zuSevenZipClose destroys. The plug-in reads and
 * writes through callback objects, whose exceptions gather in the context's KeptException;
 * loading, listing and extracting throw them again once the plug-in has returned. ItemProperties
 * fetches an item's values one at a time, under a UTF-8 locale.
 */
#include "codecs/seven_zip/archive_details.h"
#include "codecs/seven_zip/callbacks.h"
#include "codecs/seven_zip/plugin_text.h"

#include <algorithm>
#include <clocale>
#include <cwchar>
#include <dlfcn.h>
#include <optional>
#include <string>
#include <string_view>

// The folder of this path is where zuSevenZipLoadLib looks first. The initial value has no slash
// and so names no folder.
char const* _pgmptr = "daemon_executable";
// zuSevenZipOpen holds it while it loads the plug-in and looks up the functions.
std::mutex g_SZOpenCrit;

namespace {

// An item's properties, by the plug-in's numbers.
namespace Property {

constexpr std::uint32_t path = 3;
constexpr std::uint32_t isFolder = 6;
constexpr std::uint32_t size = 7;
constexpr std::uint32_t packedSize = 8;
constexpr std::uint32_t attributes = 9;
constexpr std::uint32_t creationTime = 10;
constexpr std::uint32_t accessTime = 11;
constexpr std::uint32_t modificationTime = 12;
constexpr std::uint32_t isEncrypted = 15;
constexpr std::uint32_t crc = 19;
constexpr std::uint32_t method = 22;
constexpr std::uint32_t checkSum = 46;
constexpr std::uint32_t unixMode = 53;
constexpr std::uint32_t linkTarget = 54;

} // namespace Property

// The archive's own.
constexpr std::uint32_t errorFlags = 71;

struct CloseLibrary {
    void operator()(void* library) const { ::dlclose(library); }
};

// What the caller's handle leads to. The archive reads through its members and runs the library's code.
struct Context {
    // The order of the members matters, as they are destroyed from last to first: the archive goes
    // while the library's code is still loaded, and the kept exception, which the archive's stream
    // refers to, goes last.
    KeptException kept;
    std::unique_ptr<void, CloseLibrary> library;
    CreateObjectFunction* createObject = nullptr;
    SysAllocStringFunction* allocateText = nullptr;
    VariantClearFunction* clearValue = nullptr;
    InterfacePtr<IInArchive> archive;
    // The plug-in doesn't check numbers beyond it.
    std::uint32_t itemCount = 0;

    // Needs a loaded library, since dlsym takes a null handle for the program's own names. An
    // absent function gives null. Nothing compares the types, so Function must match what the
    // plug-in exports.
    template <class Function>
    Function* find(char const* name) const
    {
        return reinterpret_cast<Function*>(::dlsym(library.get(), name));
    }
};

// Other builds of the plug-in have a virtual destructor in each interface, which moves all functions.
bool hasOurLayout(Context const& context)
{
    constexpr std::uint32_t interfaceLayout = 0;
    // A plug-in without this function can't tell its layout, and is refused like one with the
    // wrong layout.
    auto* const getProperty = context.find<GetModulePropFunction>("GetModuleProp");
    PluginValue value{};
    return getProperty && getProperty(interfaceLayout, &value) == ZuSevenZipStatus::ok &&
           value.type == PluginValue::number32 && value.small == 0;
}

// Other numbers give no format, and zuSevenZipLoadDirectory then fails before it creates an
// archive.
std::optional<InterfaceId> formatOf(unsigned int archiveType)
{
    switch (archiveType) {
    case 21:
        return archiveFormatId(0x07); // 7z
    case 22:
        return archiveFormatId(0xE3); // HFS
    case 23:
        return archiveFormatId(0xE7); // ISO
    case 24:
        return archiveFormatId(0xE0); // UDF
    }
    return std::nullopt;
}

// The locale in which the plug-in turns narrow names into wide ones.
class Utf8Locale {
public:
    // uselocale changes the calling thread alone and answers its former locale, which the
    // destructor puts back. Should utf8() be null because the locale couldn't be made, the call
    // changes nothing.
    Utf8Locale() : before_(::uselocale(utf8())) {}
    ~Utf8Locale() { ::uselocale(before_); }
    Utf8Locale(Utf8Locale const&) = delete;
    Utf8Locale& operator=(Utf8Locale const&) = delete;

private:
    static locale_t utf8()
    {
        // Made once and kept for the whole program, as several threads may be using it at the same
        // time.
        static locale_t const locale = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        return locale;
    }

    locale_t const before_;
};

// The properties of one item, each in the type that it has to have.
class ItemProperties {
public:
    ItemProperties(Context& context, std::uint32_t index) : context_(context), index_(index) {}
    // The last value may own a text. It is cleared before the members go, and with them the UTF-8
    // locale.
    ~ItemProperties() { context_.clearValue(&value_); }
    ItemProperties(ItemProperties const&) = delete;
    ItemProperties& operator=(ItemProperties const&) = delete;

    // A property that is absent or has another type counts as false.
    bool isTrue(std::uint32_t property) { return fetch(property, PluginValue::boolean) && value_.truth; }

    std::optional<std::uint32_t> number32(std::uint32_t property)
    {
        return fetch(property, PluginValue::number32) ? std::optional(value_.small) : std::nullopt;
    }

    // These answer whether the item has the property.
    bool takeNumber(std::uint32_t property, std::uint64_t& number, std::uint16_t type = PluginValue::number64)
    {
        // File times are 64 bits wide too, so after the check of the type they are read from the
        // same member as numbers.
        if (!fetch(property, type))
            return false;
        number = value_.large;
        return true;
    }
    template <std::size_t Capacity>
    bool takeText(std::uint32_t property, wchar_t (&text)[Capacity])
    {
        if (!fetch(property, PluginValue::text) || !value_.characters)
            return false;
        // Leaves room for the closing zero: with a Capacity of 4, "abcdef" has the length 3 here
        // and becomes "abc". A text that was cut still counts as present.
        std::size_t const length = ::wcsnlen(value_.characters, Capacity - 1);
        *std::copy_n(value_.characters, length, text) = 0;
        return true;
    }
    std::wstring text(std::uint32_t property)
    {
        // The answer is a string of its own, so it stays valid when the next fetch clears the
        // value.
        bool const isThere = fetch(property, PluginValue::text) && value_.characters;
        return isThere ? wideFromPlugin(value_.characters) : std::wstring();
    }

private:
    bool fetch(std::uint32_t property, std::uint16_t type)
    {
        // Frees what the previous property left, so a pointer taken from value_ holds only until
        // the next fetch.
        context_.clearValue(&value_);
        return context_.archive->GetProperty(index_, property, &value_) == ZuSevenZipStatus::ok && value_.type == type;
    }

    Context& context_;
    std::uint32_t const index_;
    PluginValue value_{};
    // The thread's locale stays changed as long as this object lives, so keep it to a short block.
    Utf8Locale const locale_;
};

// Archives made on Unix tell the mode in a property of its own, or in the high half of the attributes.
std::uint32_t attributesOf(ItemProperties& properties, bool isFolder)
{
    constexpr std::uint32_t hasMode = 0x8000;
    std::uint32_t const attributes = properties.number32(Property::attributes).value_or(0);
    // Without the mark the high half says nothing about the mode, and a usual one is taken: all
    // rights for folders, reading and writing for the rest.
    std::uint32_t const usualMode = attributes & hasMode ? attributes >> 16 : isFolder ? 0777 : 0666;
    // The mode property wins over the attributes. A file with attributes 0x20 and no mode gets
    // 0666, which is 0x1B6, and so 0x01B60020. Attributes of 0x81A48020 carry the mode 0x81A4 and
    // come out unchanged.
    return properties.number32(Property::unixMode).value_or(usualMode) << 16 | (attributes & 0xFFFF);
}

int extract(Context* context, std::uint32_t const* indices, std::uint32_t count, zuSevenZipCallbacks* callbacks)
{
    if (!context || !context->archive || !callbacks)
        return ZuSevenZipStatus::invalidArgument;
    int status = 0;
    {
        InterfacePtr<IArchiveExtractCallback> const callback(new IntSevenZipCallback(
            *callbacks, context->allocateText, IntSevenZipCallback::Mode::extract, context->kept));
        status = context->archive->Extract(indices, count, 0, callback.get());
    }
    // The host's own exception comes before the status, which could only say that something
    // failed.
    context->kept.throwAgain();
    return status;
}

} // namespace

void* zuSevenZipLoadLib()
{
    // The part up to the last slash is kept: "/opt/tool/run" gives "/opt/tool/7z.so". Without a
    // slash rfind answers npos, and adding 1 makes it 0, an empty folder.
    std::string_view const program = _pgmptr ? _pgmptr : "";
    // Without a folder the loader searches its usual places.
    std::string const path = std::string(program.substr(0, program.rfind('/') + 1)) + "7z.so";
    // Among the host's names the plug-in's thousands would replace others.
    constexpr int forItselfOnly = RTLD_NOW | RTLD_LOCAL;
    void* const library = ::dlopen(path.c_str(), forItselfOnly);
    return library ? library : ::dlopen(SEVEN_ZIP_PLUGIN, forItselfOnly);
}

int zuSevenZipOpen(void** handle)
{
    if (!handle)
        return ZuSevenZipStatus::invalidArgument;
    std::lock_guard const lock(g_SZOpenCrit);
    // The caller gets the context before the plug-in is loaded, so the handle has to be closed
    // even when the answer isn't ok.
    auto* const context = new Context;
    *handle = context;
    context->library.reset(zuSevenZipLoadLib());
    if (!context->library || !hasOurLayout(*context))
        return ZuSevenZipStatus::failed;
    // Any of these three may stay null here; zuSevenZipLoadDirectory checks them before an archive
    // can exist.
    context->createObject = context->find<CreateObjectFunction>("CreateObject");
    context->allocateText = context->find<SysAllocStringFunction>("SysAllocString");
    context->clearValue = context->find<VariantClearFunction>("VariantClear");
    return ZuSevenZipStatus::ok;
}

void zuSevenZipClose(void** handle)
{
    // The caller's handle becomes null, so closing it a second time deletes nothing.
    if (handle)
        delete static_cast<Context*>(std::exchange(*handle, nullptr));
}

int zuSevenZipLoadDirectory(void* handle, unsigned int* count, unsigned int archiveType, zuSevenZipCallbacks* callbacks)
{
    auto* const context = static_cast<Context*>(handle);
    if (!context || !count || !callbacks)
        return ZuSevenZipStatus::invalidArgument;
    if (!context->createObject || !context->allocateText || !context->clearValue)
        return ZuSevenZipStatus::failed;
    // A handle can be loaded again. The former archive goes first, so a failure further down
    // leaves the context with none.
    context->archive = nullptr;
    std::optional<InterfaceId> const format = formatOf(archiveType);
    void* created = nullptr;
    if (!format || context->createObject(&*format, &IInArchive::id, &created) != ZuSevenZipStatus::ok || !created)
        return ZuSevenZipStatus::failed;

    // Takes over the reference that createObject gave. The archive stays local until all has gone
    // well; an exception thrown below releases it on the way out.
    InterfacePtr<IInArchive> archive(static_cast<IInArchive*>(created));
    int status = 0;
    {
        // Our references to both objects end with this block, but the archive may hold its own to
        // the stream, for later reads.
        InterfacePtr<IInStream> const stream(new CCBInStream(*callbacks, context->kept));
        InterfacePtr<IArchiveOpenCallback> const callback(
            new IntSevenZipCallback(*callbacks, context->allocateText, IntSevenZipCallback::Mode::open, context->kept));
        status = archive->Open(stream.get(), nullptr, callback.get());
    }
    if (status == ZuSevenZipStatus::ok)
        status = archive->GetNumberOfItems(count);
    if (status != ZuSevenZipStatus::ok)
        archive = nullptr;
    // Comes before the archive is stored: if the host threw, the context must not offer an archive
    // that was read only in part.
    context->kept.throwAgain();
    context->archive = std::move(archive);
    context->itemCount = *count;
    return status;
}

int zuSevenZipGetFileProperties(void* handle, unsigned int index, _zuSevenZipFileProperties* properties)
{
    using namespace ZuSevenZipField;
    auto* const context = static_cast<Context*>(handle);
    if (!context || !context->archive || index >= context->itemCount || !properties)
        return ZuSevenZipStatus::invalidArgument;
    *properties = {};
    // These two have a value for every item, as attributesOf and isTrue fall back on defaults. The
    // other fields are marked only when the item has them.
    std::uint32_t valid = attributes | flags;
    {
        // The block ends before a kept exception is thrown, so the last value is freed and the
        // thread's locale restored by then.
        ItemProperties item(*context, index);
        auto const note = [&](bool isThere, std::uint32_t field) { valid |= isThere ? field : 0; };
        bool const isFolder = item.isTrue(Property::isFolder);
        properties->flags =
            (isFolder ? properties->folder : 0) | (item.isTrue(Property::isEncrypted) ? properties->encrypted : 0);
        properties->attributes = attributesOf(item, isFolder);
        note(item.takeNumber(Property::size, properties->size), size);
        note(item.takeNumber(Property::packedSize, properties->packedSize), packedSize);
        note(item.takeText(Property::path, properties->path), path);
        note(item.takeNumber(Property::creationTime, properties->creationTime, PluginValue::fileTime), creationTime);
        note(item.takeNumber(Property::accessTime, properties->accessTime, PluginValue::fileTime), accessTime);
        note(item.takeNumber(Property::modificationTime, properties->modificationTime, PluginValue::fileTime),
             modificationTime);
        // The CRC goes first, and the other property is asked only without one. A sum that isn't a
        // 32-bit number is left out.
        std::optional<std::uint32_t> sum = item.number32(Property::crc);
        if (!sum)
            sum = item.number32(Property::checkSum);
        properties->checkSum = sum.value_or(0);
        note(sum.has_value(), checkSum);
        note(item.takeText(Property::method, properties->method), method);
    }
    properties->valid = valid;
    context->kept.throwAgain();
    // An item without a path gets an error as its answer, although the other fields are filled in
    // by then.
    return valid & path ? ZuSevenZipStatus::ok : ZuSevenZipStatus::invalidArgument;
}

int zuSevenZipExtractStream(void* handle, unsigned int index, zuSevenZipCallbacks* callbacks)
{
    auto* const context = static_cast<Context*>(handle);
    if (!context || index >= context->itemCount)
        return ZuSevenZipStatus::invalidArgument;
    // Extract takes a list even for one item; this one lives until the call has returned.
    std::uint32_t const wanted = index;
    return extract(context, &wanted, 1, callbacks);
}

int zuSevenZipExtract(void* handle, zuSevenZipCallbacks* callbacks)
{
    // The plug-in's own sign for every item, which goes with a null list.
    constexpr std::uint32_t allItems = 0xFFFFFFFF;
    return extract(static_cast<Context*>(handle), nullptr, allItems, callbacks);
}

// Needs a handle whose directory is loaded, and an index below its count.
std::wstring sevenZipPath(void* handle, unsigned int index)
{
    return ItemProperties(*static_cast<Context*>(handle), index).text(Property::path);
}

// The same conditions hold as for sevenZipPath.
std::wstring sevenZipLinkTarget(void* handle, unsigned int index)
{
    return ItemProperties(*static_cast<Context*>(handle), index).text(Property::linkTarget);
}

bool isSevenZipArchiveWhole(void* handle)
{
    // Together the bits are 0x2A. Flags of 0x20 make the archive incomplete, while 0x10 alone
    // leaves it whole.
    constexpr std::uint32_t damagedHeaders = 0x02, missingStart = 0x08, missingEnd = 0x20;

    auto const& context = *static_cast<Context*>(handle);
    PluginValue value{};
    bool const isKnown = context.archive->GetArchiveProperty(errorFlags, &value) == ZuSevenZipStatus::ok &&
                         value.type == PluginValue::number32;
    // An archive that reports no flags, or reports them in another type, counts as whole.
    bool const isWhole = !isKnown || !(value.small & (damagedHeaders | missingStart | missingEnd));
    // Cleared whatever its type, as an unexpected value may own memory.
    context.clearValue(&value);
    return isWhole;
}
