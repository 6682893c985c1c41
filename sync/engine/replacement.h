// A file that takes the place of the old one when it's whole.

#pragma once

#include <boost/filesystem/fstream.hpp>
#include <boost/filesystem/path.hpp>

#include <cerrno>
#include <ostream>
#include <system_error>

namespace Daxel {

// Both steps throw a boost::filesystem::filesystem_error. Files that belong together are all finished before the first
// is put in place: a full disk mustn't leave a new one beside an old one.
class Replacement {
public:
    explicit Replacement(boost::filesystem::path target);
    ~Replacement();
    Replacement(Replacement const&) = delete;
    Replacement& operator=(Replacement const&) = delete;

    // For two files that are always written together. What is left of the second alone is whole, and belongs to the
    // first that is in place.
    static void finishInterrupted(boost::filesystem::path const& first, boost::filesystem::path const& second);

    std::ostream& stream() { return stream_; }
    boost::filesystem::path const& beside() const { return beside_; }
    void finish();
    // Whether the target will change by it.
    bool isNew() const;
    // A due one stays beside its target when that fails, for finishInterrupted.
    void putInPlace(bool isDue = false);

private:
    [[noreturn]] void fail(std::error_code const& error) const;

    boost::filesystem::path const target_;
    boost::filesystem::path beside_;
    boost::filesystem::ofstream stream_;
    int openError_ = EIO;
};

} // namespace Daxel
