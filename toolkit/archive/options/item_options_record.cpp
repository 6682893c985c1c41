#include "archive/options/item_options.h"

#include "archive/options/record.h"

namespace {

constexpr unsigned char recordVersion = 2;
constexpr unsigned int fixedSize = 30;

} // namespace

unsigned int ItemOptions::sizeMax(unsigned int flags) const
{
    return fixedSize + compressMethod_.sizeMax(flags) + (profile_ ? profile_->sizeMax(flags) : 0) +
           recordTextSize(relativePath_);
}

unsigned int ItemOptions::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    record.put(recordVersion);
    record.put(authMethod_);
    record.put(attributeMask_);
    record.put(attributeAdd_);
    record.put(static_cast<std::uint8_t>(contentType_));
    record.put(static_cast<std::uint16_t>(encryption_.method));
    record.put(encryption_.keyBits);
    record.put(encryption_.flags);
    record.put(optionFlags_);
    record.put(static_cast<std::uint8_t>(eolMode_));
    record.put(static_cast<std::uint8_t>(nameConvert_));
    record.put(static_cast<std::uint8_t>(overwrite_));
    record.put(static_cast<std::uint8_t>(processMode_));
    record.put(saveActions_);
    record.put(timeMask_);
    record.put(static_cast<std::uint8_t>(pathStorage_));
    record.put(compressMethod_, flags);
    // The profile has the room that it asked for, whether it fills it or not.
    std::uint32_t const profileSize = profile_ ? profile_->sizeMax(flags) : 0;
    record.put(profileSize);
    if (profile_)
        record.putPadded(*profile_, profileSize, flags);
    record.putText(relativePath_);
    return record.used();
}

unsigned int ItemOptions::load(void const* data, unsigned int size, unsigned int flags)
{
    RecordReader record(data, size);
    profile_ = nullptr;
    recipients_ = nullptr;
    clearSignatureList();
    auto const version = record.take<std::uint8_t>();
    if (version != 1 && version != recordVersion)
        return record.used();
    authMethod_ = record.take<std::uint8_t>();
    attributeMask_ = record.take<std::uint32_t>();
    if (version == recordVersion)
        attributeAdd_ = record.take<std::uint32_t>();
    contentType_ = static_cast<ZU_CONTENT_TYPE>(record.take<std::uint8_t>());
    encryption_.method = static_cast<ZU_ENCRYPT_METHOD>(record.take<std::uint16_t>());
    encryption_.keyBits = record.take<std::uint16_t>();
    encryption_.flags = record.take<std::uint16_t>();
    optionFlags_ = record.take<std::uint16_t>();
    eolMode_ = static_cast<ZU_EOL>(record.take<std::uint8_t>());
    nameConvert_ = static_cast<ZU_NAME_CONVERT>(record.take<std::uint8_t>());
    overwrite_ = static_cast<ZU_OVERWRITE>(record.take<std::uint8_t>());
    processMode_ = static_cast<ZU_PROCESS_MODE>(record.take<std::uint8_t>());
    saveActions_ = record.take<std::uint8_t>();
    timeMask_ = record.take<std::uint8_t>();
    pathStorage_ = static_cast<ZU_PATH_STORE>(record.take<std::uint8_t>());
    record.take(compressMethod_, flags);
    if (auto const profileSize = record.take<std::uint32_t>()) {
        profile_ = zuCreateCompressProfile();
        profile_->load(record.take(profileSize).data(), profileSize, flags);
    }
    setRelativePath(record.takeText().c_str());
    return record.used();
}
