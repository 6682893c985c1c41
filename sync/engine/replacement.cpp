#include "engine/replacement.h"

#include <Brimcore/foundation/replace_file.h>

#include <boost/filesystem/operations.hpp>

#include <utility>

namespace Daxel {

Replacement::Replacement(boost::filesystem::path target) : target_(std::move(target)), beside_(target_)
{
    beside_ += ".new";
    stream_.open(beside_, std::ios::binary | std::ios::trunc);
}

Replacement::~Replacement()
{
    boost::system::error_code gone;
    boost::filesystem::remove(beside_, gone);
}

void Replacement::finish()
{
    stream_.close();
    if (!stream_)
        fail(std::make_error_code(std::errc::io_error));
}

void Replacement::putInPlace()
{
    if (std::error_code const error = replaceFile(beside_.native(), target_.native()))
        fail(error);
}

void Replacement::fail(std::error_code const& error) const
{
    throw boost::filesystem::filesystem_error("Could not write the state", target_,
                                              {error.value(), boost::system::system_category()});
}

} // namespace Daxel
