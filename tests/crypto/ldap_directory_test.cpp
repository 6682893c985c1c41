/*
 * Runs the LDAP client against a real slapd and against a socket that breaks the connection. For
 * each of its tests the fixture writes a configuration and entries to a temporary folder, loads
 * them with slapadd, starts the server as a child process and waits until the client can connect.
 * The tests then open, search and read getError, which describes the latest operation; the
 * destructor ends the server before the folder goes.
 */
#include "crypto/stores/ldap_directory.h"

#include "helpers/stream_helpers.h"

#include "test_certificates.h"
#include "test_session.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <csignal>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// The port stays 0 in the zeroed address, which lets the system choose one; getsockname then tells
// which.
unsigned int bindToFreePort(int socket)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

// Nobody listens there right now.
unsigned int freePort()
{
    int const socket = ::socket(AF_INET, SOCK_STREAM, 0);
    unsigned int const port = bindToFreePort(socket);
    close(socket);
    return port;
}

// One LDIF record. The leading empty line separates it from the one before, and the double colon
// marks a value in base64.
std::string entry(std::string const& name, std::string const& email,
                  std::vector<ZuPtr<X509CertApple>> const& certificates)
{
    std::string text = "\ndn: cn=" + name + ",dc=example\nobjectClass: inetOrgPerson\nsn: x\nmail: " + email + '\n';
    for (X509CertApple* const certificate : certificates) {
        ZuBuffer const der = encodeCertificate(certificate->getX509());
        std::string encoded(der.size() * 2, 0);
        // EVP_EncodeBlock writes 4 characters for every 3 bytes and a terminating zero, which
        // twice the size has room for. It returns the length without that zero, so resize cuts it
        // off.
        encoded.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()), der.bytes(), der.size()));
        text += "userCertificate;binary:: " + encoded + '\n';
    }
    return text;
}

class Directory : public testing::Test {
protected:
    Directory()
    {
        std::filesystem::create_directory(folder / "data");
        // The stream is a temporary, closed at the end of the statement, so the file is complete
        // before slapadd reads it. A path is written in quotes.
        std::ofstream(folder / "slapd.conf")
            << "include /etc/ldap/schema/core.schema\ninclude /etc/ldap/schema/cosine.schema\n"
               "include /etc/ldap/schema/inetorgperson.schema\nmodulepath /usr/lib/ldap\nmoduleload back_mdb\n"
               "database mdb\nsuffix dc=example\nrootdn cn=admin,dc=example\nrootpw secret\ndirectory "
            << folder / "data" << '\n';
        // alice has two certificates of different validity, the second name contains a star to
        // tell literal search from patterns, and nobody has no certificate at all.
        std::ofstream(folder / "entries")
            << "dn: dc=example\nobjectClass: dcObject\nobjectClass: organization\no: Example\n"
            << entry("alice", "alice@example.org", {make("old", 5), make("new", 20)})
            << entry("a*", "star@example.org", {make("star", 20)}) << entry("nobody", "none@example.org", {});
        // Fills the database directly, which has to be done before the server opens it.
        EXPECT_TRUE(succeeds("/usr/sbin/slapadd -f " + (folder / "slapd.conf").native() + " -l " +
                             (folder / "entries").native()));
        server = fork();
        if (server == 0) {
            std::string const address = "ldap://127.0.0.1:" + std::to_string(port);
            // With -d the server stays in the foreground, so the pid from fork remains its own and
            // the destructor can signal it.
            execl("/usr/sbin/slapd", "slapd", "-d", "0", "-h", address.c_str(), "-f",
                  (folder / "slapd.conf").native().c_str(), nullptr);
            // Reached only when execl fails. Unlike exit it runs none of the test program's
            // cleanup in the child.
            _exit(1);
        }
        // Tries up to 500 times with 20 ms between, so about 10 seconds of waiting, because slapd
        // needs a while before it listens.
        for (int i = 0; i < 500 && !client->open(nullptr, port, nullptr, nullptr, 0, 1); ++i)
            usleep(20000);
    }
    ~Directory() override
    {
        kill(server, SIGTERM);
        // Waiting here keeps the folder in place until the server has ended, since members are
        // destroyed after this body.
        waitpid(server, nullptr, 0);
    }

    static ZuPtr<X509CertApple> make(char const* name, int until)
    {
        return makeCertificate({.subject = {{NID_commonName, name}}, .until = until}).object();
    }

    // Gives the names of the certificates found, each followed by a space. A search without a
    // result object gives an empty string, so callers need getError to tell a failure from no
    // match.
    std::wstring search(unsigned int kind, wchar_t const* value)
    {
        // Asks for the certificate that stays valid longest, where there are several.
        constexpr unsigned int latest = 6;
        auto const found = client->search(L"dc=example", 2, kind, const_cast<wchar_t*>(value), latest);
        std::wstring names;
        while (ZuPtr<ZuCertificate> const certificate = found ? found->next() : ZuPtr<ZuCertificate>()) {
            ZuString name;
            certificate->getText(name, 0);
            names += name.view();
            names += L' ';
        }
        return names;
    }

    // Members are initialised in this order, before the constructor's body: that uses folder, port
    // and client, and client needs session.
    TemporaryFolder const folder;
    unsigned int const port = freePort();
    ZuPtr<TestSession> const session = makeObject<TestSession>();
    ZuPtr<CertificateLdap> const client = CertificateLdap::create(session);
    pid_t server;
};

TEST_F(Directory, FindsCertificatesOfPeople)
{
    ASSERT_TRUE(client->open(L"127.0.0.1", port, nullptr, nullptr, 0, ZuLdapFlag::saslBind));
    EXPECT_EQ(search(ZuLdapSearch::email, L"alice@example.org"), L"new ");
    EXPECT_EQ(search(ZuLdapSearch::commonName, L"a*"), L"star ") << "taken literally";
    // In a filter the star is a pattern, so alice matches as well.
    EXPECT_EQ(search(ZuLdapSearch::filter, L"(cn=a*)"), L"new star ");
    EXPECT_EQ(search(ZuLdapSearch::commonName, L"nobody"), L"");
    EXPECT_EQ(client->getError(), 0);
    EXPECT_EQ(search(ZuLdapSearch::filter, L"(cn="), L"");
    EXPECT_NE(client->getError(), 0);
    std::wstring const tooLong(1024, L'x');
    EXPECT_EQ(statusOf([&] { search(ZuLdapSearch::email, tooLong.c_str()); }), 104);
}

TEST_F(Directory, ReportsWhoRefusesAndWhoIsAbsent)
{
    EXPECT_TRUE(client->open(nullptr, port, L"cn=admin,dc=example", L"secret", 0, 1));
    EXPECT_FALSE(client->open(nullptr, port, L"cn=admin,dc=example", L"wrong", 0, 1));
    EXPECT_EQ(client->getError(), LDAP_INVALID_CREDENTIALS);
    EXPECT_FALSE(client->open(nullptr, freePort(), nullptr, nullptr, 0, 1));
    EXPECT_NE(client->getError(), 0);
    // A port in the list goes before the one passed separately: nobody listens at the first host's
    // port, nor at the port argument.
    std::wstring const hosts = L"127.0.0.1:" + std::to_wstring(freePort()) + L" 127.0.0.1:" + std::to_wstring(port);
    EXPECT_TRUE(client->open(hosts.c_str(), freePort(), nullptr, nullptr, 0, 1)) << "the second one answers";
    client->close();
    EXPECT_EQ(statusOf([&] { search(ZuLdapSearch::everything, nullptr); }), 103);
}

// The second message to a server that has reset the connection would end the process.
TEST(DirectoryClient, SurvivesALostConnection)
{
    int const socket = ::socket(AF_INET, SOCK_STREAM, 0);
    unsigned int const port = bindToFreePort(socket);
    // Listening starts before the thread does, so the client can connect even if accept comes
    // later.
    listen(socket, 1);
    int peer = -1;
    std::thread server([&] {
        constexpr char welcome[] = "\x30\x0c\x02\x01\x01\x61\x07\x0a\x01\0\x04\0\x04";
        char request[100];
        peer = accept(socket, nullptr, nullptr);
        EXPECT_GT(recv(peer, request, sizeof request, 0), 0);
        // sizeof counts the literal's terminating zero, which is the last of the 14 bytes the
        // answer needs.
        EXPECT_EQ(send(peer, welcome, sizeof welcome, 0), sizeof welcome);
    });
    auto const client = CertificateLdap::create(makeObject<TestSession>());
    EXPECT_TRUE(client->open(nullptr, port, nullptr, nullptr, 0, ZuLdapFlag::version3));
    // The thread writes peer, so it must have ended before peer is used here.
    server.join();
    // Lingering for 0 seconds makes close reset the connection instead of ending it in order.
    linger const reset = {1, 0};
    setsockopt(peer, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    close(peer);
    close(socket);
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(client->search(L"", 2, ZuLdapSearch::everything, nullptr, 0));
        EXPECT_EQ(client->getError(), static_cast<unsigned int>(LDAP_SERVER_DOWN));
    }
}

} // namespace
