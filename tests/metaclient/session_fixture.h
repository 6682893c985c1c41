// A test with an empty session, and one with a service besides.

#pragma once

#include "crypto/rsa_keys.h"
#include "metadata_service/service_process.h"
#include "session/session.h"
#include "settings.h"

#include <gmock/gmock.h>

class SessionTest : public testing::Test {
protected:
    SessionTest()
    {
        using namespace DaxelMeta;
        setLogLevel(0);
        init();
        mdClearAll();
        mdClear(myUser);
        mdClear(myFeatures);
        forgetPrivateKey();
        pubkey_b64.clear();
    }

    // A record in one of the session's lists, as if the service had it under a number.
    template <class T>
    static boost::shared_ptr<T> listed(boost::shared_ptr<std::vector<boost::shared_ptr<T>>> const& list, int id = 0)
    {
        auto const record = boost::make_shared<T>();
        record->id = id;
        list->push_back(record);
        return record;
    }
};

class ServiceTest : public SessionTest {
protected:
    ServiceTest() { DaxelMeta::setPrefix(service_.prefix); }

    // The answer to the next request whose path holds the given text.
    void answer(std::string const& path, int status, std::string const& body, int skip = 0, bool carryOut = false)
    {
        Json::Value arguments;
        arguments["path"] = path;
        arguments["status"] = status;
        arguments["body"] = body;
        arguments["skip"] = skip;
        arguments["carry_out"] = carryOut;
        service_.control("prepare_answer", arguments);
    }

    // What becomes of a secret identity that is filed as the first where the account has one. Without a fate it's
    // refused.
    static constexpr char const* fatesOfSecondIdentities[] = {"", "replace", "join"};
    void takeSecondIdentities(char const* fate)
    {
        Json::Value arguments;
        arguments["fate"] = fate;
        service_.control("take_second_identities", arguments);
    }

    // Until that is 0, reads answer the state of a while ago.
    void lagReads(int milliseconds)
    {
        Json::Value arguments;
        arguments["milliseconds"] = milliseconds;
        service_.control("lag", arguments);
    }

    // As if the process died at one of the next requests, whether or not that still gets out. Until the service forgets
    // its prepared answers.
    void dieAtRequest(int skip, bool getsOut)
    {
        Json::Value arguments;
        arguments["status"] = 0;
        arguments["skip"] = skip;
        arguments["carry_out"] = getsOut;
        arguments["to_all"] = true;
        service_.control("prepare_answer", arguments);
    }

    ServiceProcess const service_{{"--plain"}};
};
