#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/item_stat.h>

#include <sys/stat.h>

namespace {

unsigned int modeOfDosAttributes(unsigned int attributes)
{
    bool const readOnly = attributes & ZuAttribute::readOnly;
    if (attributes & ZuAttribute::folder)
        return S_IFDIR | (readOnly ? 0555 : 0777);
    return (attributes & ZuAttribute::normal ? S_IFREG : 0) | (readOnly ? 0444 : 0666);
}

unsigned int dosAttributesOfMode(unsigned int mode)
{
    return (mode & 0222 ? 0 : ZuAttribute::readOnly) | (mode & S_IFREG ? ZuAttribute::normal : 0) |
           (S_ISDIR(mode) ? ZuAttribute::folder : 0);
}

} // namespace

unsigned int zuFileNameConvertAttributes(unsigned int attributes, ZU_OS source, ZU_OS target)
{
    if (source == target)
        return attributes;
    if ((source & ZU_OS_DOS) && (target & ZU_OS_UNIX))
        return modeOfDosAttributes(attributes);
    if ((source & ZU_OS_UNIX) && (target & ZU_OS_DOS))
        return dosAttributesOfMode(attributes);
    return attributes;
}
