// A time-stamp authority that openssl plays, behind a web server.

#pragma once

#include "crypto/test_certificates.h"
#include "zip/fetch/scripted_server.h"

#include <Brimcore/foundation/text_conversion.h>

// What openssl asks of an authority's certificate.
inline CertificatePlan authorityPlan(std::string const& name, int until = 10)
{
    // The purpose is critical and the one purpose named, as the timestamp protocol demands; until
    // counts in days.
    return {.subject = {{NID_commonName, name}},
            .extensions = {{NID_ext_key_usage, "critical,timeStamping"}},
            .until = until};
}

inline std::string httpAnswer(std::string const& body)
{
    return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Each request that reaches the server is handed to reply, and what openssl makes of it goes back
// as the body. Tests may also call reply themselves. Its files have fixed names, so two calls
// mustn't overlap.
class TimestampAuthority {
public:
    explicit TimestampAuthority(CertificatePlan const& plan = authorityPlan("authority"),
                                TestCertificate const* issuer = nullptr)
        : made_(makeCertificate(plan, issuer)), server_([this](std::string const& request) {
              // The query starts behind the blank line that ends the HTTP headers.
              return httpAnswer(reply(request.substr(request.find("\r\n\r\n") + 4)));
          })
    {
        certificate = writePem(folder_ / "authority.pem", {made_.certificate.get()});
        writePem(folder_ / "key.pem", made_.key.get());
        // The serial file isn't written here: openssl starts it, so the first token gets number 1.
        writeFile(folder_ / "settings",
                  "[tsa]\ndefault_tsa = a\n[a]\ndefault_policy = 1.2.3.4\nother_policies = 1.2.3.5\nserial = " +
                      (folder_ / "serial").native() +
                      "\ndigests = sha1, sha256, sha512\nsigner_digest = sha256\n"
                      "tsa_name = yes\naccuracy = secs:1\n");
    }

    std::wstring getUrl() const { return wideFromNative("http://127.0.0.1:" + server_.port + "/stamp"); }
    std::vector<std::string> const& getRequests() { return server_.getRequests(); }

    // The answer to a request, both in DER.
    std::string reply(std::string const& request)
    {
        writeFile(folder_ / "request", request);
        CommandResult const result =
            runCommand("cd " + folder_.path().native() +
                       " && openssl ts -reply -config settings -queryfile request -signer authority.pem "
                       "-inkey key.pem -out reply");
        // When openssl fails, its messages become the answer, which is then no DER.
        return result.status == 0 ? readFile(folder_ / "reply") : result.output;
    }

    // The path of a file.
    std::string certificate;

private:
    TemporaryFolder folder_;
    TestCertificate made_;
    // Declared last, so destroyed first, while the folder that reply needs still exists.
    ScriptedServer server_;
};
