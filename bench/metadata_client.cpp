// The client against the test service on this machine, beside curl with the same URLs (needs curl and jq) and the key
// derivation that Python's hashlib calls, and its private key at work, beside the signing time of openssl speed
// rsa2048.

#include "account/account_creation.h"
#include "account/login.h"
#include "account/password.h"
#include "crypto/rsa_keys.h"
#include "metadata_service/service_process.h"
#include "request.h"
#include "session/session.h"
#include "session/session_sync.h"
#include "settings.h"

#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <cstdlib>
#include <set>

using namespace DaxelMeta;

namespace {

// Times requests, key handling, log-in, password change and synchronising against one service
// process, which the first call of openAccount starts. Except for deriveKeysByOpenssl, the
// benchmarks begin with openAccount: it leaves the wanted account in myPID and fills the service
// when that size is asked for the first time. The curl variants take prefix, certificate and
// authorisation header from the client, so they depend on it as well.
std::string makeGuest()
{
    createAccount("guest@example.org", "Guest", "secret", "");
    // Only the URN is kept, since openAccount creates the owner next and myPID then stands for
    // that account.
    return myPID->urn;
}

// An account with that many thousand keys: one for the owner and one for a guest of each asset. Every fifth asset has a
// right.
void openAccount(int thousandKeys)
{
    // Static, so that one service serves all the benchmarks and keeps their accounts until the
    // program ends.
    static ServiceProcess const service;
    setLogLevel(0);
    setPrefix(service.prefix);
    setCertFile(service.caFile);
    // Needs the prefix and the certificate set above, and has to come before the owner's account,
    // because creating an account changes myPID.
    static std::string const guest = makeGuest();
    std::string const email = std::to_string(thousandKeys) + "@example.org";
    static std::set<std::string> made;
    // The account was made by an earlier benchmark or an earlier call of the same one, as the
    // benchmark library may call a function several times to find its iteration count. Logging in
    // is enough then and makes it the current account again.
    if (!made.insert(email).second) {
        login(email, "secret");
        return;
    }
    createAccount(email, "Owner", "secret", "");
    // Sends count records of one kind in a single control call. What differs between the kinds is
    // set by fill.
    auto const add = [&](char const* word, int count, auto const& fill) {
        Json::Value arguments;
        arguments["maker"] = myPID->id;
        arguments["word"] = word;
        for (int i = 0; i < count; ++i) {
            Json::Value& record = arguments["records"][i]["record"];
            record["owner"] = myPID->urn;
            record["revision"] = 1;
            fill(record, i);
            // Comes after fill, because the signature covers the text of the finished record.
            arguments["records"][i]["signature"] = signText(signableText(record));
        }
        service.control("add", arguments);
    };
    // Two keys for each asset: 10 thousand keys give 10 * 500 = 5000 assets, 10,000 keys and 5000
    // / 5 = 1000 rights.
    int const assets = thousandKeys * 500;
    // The remainder lets the second half of the keys name the same assets again: with 500 assets,
    // key 500 belongs to asset 0, as key 0 does. The address in front keeps the URNs of different
    // accounts apart.
    auto const assetUrn = [&](int i) { return email + std::to_string(i % assets); };
    add("asset", assets, [&](Json::Value& record, int i) {
        record["urn"] = assetUrn(i);
        record["object_kind"] = "dropbox";
        record["object_cookie"] = record["name"] = "Document " + std::to_string(i);
    });
    add("assetkey", 2 * assets, [&](Json::Value& record, int i) {
        record["asset"] = assetUrn(i);
        record["participant"] = i < assets ? myPID->urn : guest;
        record["keysequence"] = 1;
        record["keymaterial"] = "V2-" + std::string(344, 'B');
    });
    add("assetright", assets / 5, [&](Json::Value& record, int i) {
        record["asset"] = assetUrn(i);
        record["participant"] = guest;
        record["access"] = "allow";
    });
}

void runCurl(benchmark::State& state, std::string const& urls, std::string const& pipe)
{
    // The URLs stand without quotes, since one string can hold many of them, separated by spaces.
    std::string const command = "curl -s --cacert " + certFile + " -H '" + DCSR::globalAuthHeader + "' " + urls + pipe;
    for (auto _ : state)
        if (std::system((command + " > /dev/null").c_str()) != 0)
            state.SkipWithError("curl or jq failed");
}

void smallRequests(benchmark::State& state)
{
    openAccount(1);
    for (auto _ : state)
        for (int i = 0; i < 100; ++i)
            DCSR().get("pid/" + myPID->idstr() + "/");
}
BENCHMARK(smallRequests)->Unit(benchmark::kMillisecond)->UseRealTime();

void smallRequestsByCurl(benchmark::State& state)
{
    openAccount(1);
    // One curl process gets all hundred URLs, so starting it counts once and it can keep its
    // connection, instead of a process for each request.
    std::string urls;
    for (int i = 0; i < 100; ++i)
        urls += DCSR::defaultPrefix + "pid/" + myPID->idstr() + "/ ";
    runCurl(state, urls, "");
}
BENCHMARK(smallRequestsByCurl)->Unit(benchmark::kMillisecond)->UseRealTime();

void mergeKeys(benchmark::State& state)
{
    openAccount(10);
    // Filled once before the timing starts, so that the loop refreshes a list that already has its
    // keys.
    refreshList(myKeys);
    for (auto _ : state)
        refreshList(myKeys);
}
BENCHMARK(mergeKeys)->Unit(benchmark::kMillisecond)->UseRealTime();

void countKeysByCurlAndJq(benchmark::State& state)
{
    openAccount(10);
    runCurl(state, DCSR::defaultPrefix + "assetkey", " | jq length");
}
BENCHMARK(countKeysByCurlAndJq)->Unit(benchmark::kMillisecond)->UseRealTime();

void signRecord(benchmark::State& state)
{
    openAccount(1);
    Asset asset;
    for (auto _ : state) {
        asset.changed();
        asset.toJSON(true);
    }
}
BENCHMARK(signRecord);

void wrapKeyForParticipant(benchmark::State& state)
{
    openAccount(1);
    // Wrapped once in advance; an iteration then unwraps it with the private key and wraps it
    // again with the public one.
    std::string const wrapped = RSAencrypt(generateSessionKey(), myPID->pubkey);
    for (auto _ : state)
        RSAencrypt(decryptSessionKey(wrapped), myPID->pubkey);
}
BENCHMARK(wrapKeyForParticipant);

void logIn(benchmark::State& state)
{
    openAccount(1);
    // A copy, because the loop clears the field that it comes from.
    std::string const email = myPID->email;
    for (auto _ : state) {
        myPID->email.clear(); // or the password would only be tried on the session that is open
        login(email, "secret");
    }
}
BENCHMARK(logIn)->Unit(benchmark::kMillisecond)->UseRealTime();

void newPassword(benchmark::State& state)
{
    openAccount(1);
    // The old and the new password are the same, so that the next iteration and later log-ins with
    // it still work.
    for (auto _ : state)
        changePassword("secret", "secret");
}
BENCHMARK(newPassword)->Unit(benchmark::kMillisecond)->UseRealTime();

// As many as a log-in takes, and a password change.
void deriveKeysByOpenssl(benchmark::State& state)
{
    // 32 bytes are just one output of SHA-256, so a call costs one chain of 50,000 rounds; a
    // longer key would need a second chain.
    unsigned char key[32], salt[32] = {};
    for (auto _ : state)
        for (int i = 0; i < state.range(0); ++i)
            PKCS5_PBKDF2_HMAC("secret", 6, salt, sizeof salt, 50'000, EVP_sha256(), sizeof key, key);
}
BENCHMARK(deriveKeysByOpenssl)->Arg(3)->Arg(6)->Unit(benchmark::kMillisecond)->UseRealTime();

// Twice the records should take twice the time.
void refreshEverything(benchmark::State& state)
{
    // The argument counts thousands of keys: 5 gives 2500 assets, 5000 keys and 500 rights, and 10
    // gives twice as many of each.
    openAccount(state.range(0));
    sync(true);
    for (auto _ : state)
        sync(true);
}
BENCHMARK(refreshEverything)->Arg(5)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
