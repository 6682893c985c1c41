#include "stand_in_handler.h"

#include "helpers/temporary_folder.h"
#include "support/clock.h"
#include "support/file_copies.h"
#include "support/path_relations.h"

#include <Brimcore/codecs/zip_cipher.h>

#include <boost/filesystem/fstream.hpp>
#include <boost/filesystem/operations.hpp>

#include <iterator>

namespace Daxel {

namespace {

std::uint32_t checkSumOfText(std::string const& text)
{
    return ~zucrc32(reinterpret_cast<std::uint8_t const*>(text.data()), static_cast<std::uint32_t>(text.size()), ~0U);
}

} // namespace

StandInHandler::StandInHandler(std::wstring inside, std::wstring outside, unsigned seed)
    : inside_(std::move(inside)), outside_(std::move(outside)), random_(seed)
{
}

void StandInHandler::setFolders(std::wstring inside, std::wstring outside)
{
    inside_ = std::move(inside);
    outside_ = std::move(outside);
}

bool StandInHandler::copyFile(boost::filesystem::path source, boost::filesystem::path destination)
{
    bool const isContainer = source.extension() == boost::filesystem::path(containerExtension.data());
    if (liesIn(outside_, source.wstring()) && !isContainer && isDownload(source.wstring()))
        return false;
    boost::filesystem::path const target = handleExtension(destination.wstring());
    boost::filesystem::create_directories(target.parent_path());
    ItemVersion const targetBefore = ItemVersion::at(target.native());

    auto const isDisturbed = [&] { return duringCopy && !duringCopy(source); };
    if (readsLate && isDisturbed())
        return false;
    ItemVersion const sourceBefore = ItemVersion::at(source.native());
    boost::filesystem::ifstream in(source, std::ios::binary);
    if (!in)
        return false;
    std::string const content{std::istreambuf_iterator<char>(in), {}};
    if (!readsLate && isDisturbed())
        return false;

    boost::filesystem::path const finished = target.parent_path() / ".daxel.stand-in.akf";
    boost::filesystem::ofstream out(finished, std::ios::binary);
    bool const isPlain = liesIn(inside_, source.wstring());
    std::string const text = isPlain ? content : textIn(content);
    out << (isPlain ? containerOf(text, random_, sourceBefore.time.tv_sec) : text);
    out.close();
    if (!out)
        throw boost::system::system_error(boost::system::errc::make_error_code(boost::system::errc::io_error));
    lastCopy_ = {sourceBefore, checkSumOfText(text)};
    bool const isDelivered =
        deliverCopy(finished, sourceBefore, target, targetBefore, std::bind_front(mayReplace, target.wstring()));
    boost::filesystem::remove(finished);
    if (afterCopy)
        afterCopy();
    return isDelivered;
}

bool StandInHandler::copyDir(boost::filesystem::path, boost::filesystem::path destination)
{
    boost::filesystem::create_directories(destination);
    return true;
}

std::vector<std::wstring> StandInHandler::conflictCopy(std::wstring& a, std::wstring& b)
{
    std::wstring const suffix = L"." + std::to_wstring(Clock::now()) + L".daxel_conflict";
    if (!copyFile(a, b + suffix))
        return {};
    if (copyFile(b, a + suffix))
        return {a + suffix, b + suffix};
    boost::filesystem::remove(handleExtension(b + suffix));
    return {};
}

std::wstring StandInHandler::handleExtension(std::wstring path)
{
    if (boost::filesystem::is_directory(path))
        return path;
    bool const hasExtension = path.ends_with(containerExtension);
    if (liesIn(outside_, path))
        return hasExtension ? path : addExtension(path);
    return hasExtension ? removeExtension(path) : path;
}

std::wstring StandInHandler::addExtension(std::wstring path)
{
    return path.append(containerExtension);
}

std::wstring StandInHandler::removeExtension(std::wstring path)
{
    return path.erase(path.rfind(containerExtension), containerExtension.size());
}

bool StandInHandler::mayRename(std::wstring from, std::wstring to)
{
    return !allowRename || allowRename(from, to);
}

std::optional<timespec> StandInHandler::savedAt(std::wstring const& container)
{
    unsigned long number = 0;
    std::time_t time = 0;
    boost::filesystem::ifstream(boost::filesystem::path(container)) >> number >> time;
    return time == 0 ? std::nullopt : std::optional(timespec{time, 0});
}

std::optional<std::uint32_t> StandInHandler::checkSumOf(std::wstring const& container)
{
    boost::filesystem::path const file(container);
    if (!boost::filesystem::exists(file))
        return std::nullopt;
    return checkSumOfText(textIn(readFile(file.native())));
}

std::string StandInHandler::containerOf(std::string_view text, std::mt19937& random, std::time_t savedAt)
{
    return std::to_string(random()).append(" ").append(std::to_string(savedAt)).append("\n").append(text);
}

std::string StandInHandler::textIn(std::string_view container)
{
    return std::string(container.substr(container.find('\n') + 1));
}

} // namespace Daxel
