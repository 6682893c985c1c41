// Keys that gpg made and exported, in tests/data/openpgp, and somebody who knows their passphrases.

#pragma once

#include "openpgp/keys/key_packet.h"
#include "openpgp/packets/packet_header.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/item_stat.h>

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <vector>

inline std::string openPgpFile(std::string const& name)
{
    return readFile(std::filesystem::path(TEST_DATA_FOLDER) / "openpgp" / name);
}

// Answers with these, one after the other, and then refuses.
class KeyPassphrases : public ZuCounted<ZuPasswordListener> {
public:
    std::vector<std::string> answers;
    std::vector<std::wstring> asked;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const& item, unsigned int reason, unsigned int,
                                unsigned int, ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        constexpr unsigned int firstRequestForNamedKey = 0x601;
        asked.emplace_back(reason == firstRequestForNamedKey ? item.getName() : L"wrong reason");
        if (answers.empty())
            return cancelled;
        password.assign(answers.front().data(), static_cast<unsigned int>(answers.front().size()));
        answers.erase(answers.begin());
        return given;
    }
};

// The certificates of all keys and subkeys, as they stand in the file, each with the first name of its owner. Nothing
// is judged.
inline std::vector<ZuPtr<PGPCert>> keysOf(ZuSession* session, std::string packets)
{
    std::vector<ZuPtr<PGPCert>> keys;
    ZuPtr<PGPCert::Packet> owner;
    ZuPtr<ZuStream> const stream = streamOver(packets);
    unsigned int length = 0;
    for (bool definite; unsigned int const tag = zuGetPGPPacketType(stream, false, length, definite);) {
        ZuBuffer body = readExactly(stream, length, ZuStatus::invalidArgument);
        ZuPtr<PGPCert::Packet> const packet = PGPCert::Packet::create(static_cast<unsigned char>(tag), body, false);
        if (PgpTag::isKey(tag)) {
            keys.push_back(PGPCert::create());
            keys.back()->addPacket(session, packet, true);
            if (PgpTag::isSubkey(tag))
                keys.back()->addPacket(session, owner, true);
        } else if (tag == PgpTag::userId) {
            owner = packet;
            keys.back()->addPacket(session, owner, true);
        }
    }
    return keys;
}
