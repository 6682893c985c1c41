"""What scripts of the host find in the module and rely on."""

import tempfile
import unittest

from client_process import Client, Refused, ServiceCase, run_client

FUNCTIONS = """
    signText verifyText verifyMyText getPubkey lastRequest lastResponse lastAuthHeader lastHTTPCode serializeAll
    changesWereNotSaved restoreAll sync postSyncDidPasswordChange login loggedIn createAccount changePassword
    findOrAddAsset askForAsset AKFToAssetURN changeAccess respondToRequest generateAssetUrn findMyPID findMySID
    encryptSessionKey decryptSessionKey passwordEncrypt passwordDecrypt sinfoEncrypt sinfoDecrypt sinfoHash
    PBKDF2_HMAC_SHA1 PBKDF2_HMAC_SHA256 getMyPID getMySID getMyDevice getMyUser getMyAssets getMyKeys getMyRequests
    getMyRights getMyFeatures getMyXPIDs getVersion setLogLevel generateSessionKey ignoreEmailAuth setPrefix getScopes
    setScopes setAppVersion setPlatform setCertFile expireToken
""".split()

CLASSES = {
    "StringVector": "append extend",
    "DaxelException": "category curlCode httpCode message request response url",
    "DCSR": "get post put delete prefix httpCode authHeader handleChallenges",
    "Serial": "name value",
    "SerialList": "append extend",
    "Dataset": "freeze use",
}

IN_ALL_RECORDS = """
    get post put delete fromJSON toJSON changed refresh fetch localDirty remoteDirty signedText stem geturn queryAll
    query address originator
"""

SIGNED = "revision record signature id"

RECORDS = {
    "Device": f"{SIGNED} owner platform_type urn name owner_disabled daxel_version recovery_code allow_access ownerid",
    "Etag": "etag id",
    "Sproxy": "email sproxy url",
    "User": f"{SIGNED} owner etag expectedEtag authenticated allow_access email_pending sidurl sproxy newSproxy"
    " ownerid",
    "PID": f"{SIGNED} urn name email pubkey",
    "XPID": f"{SIGNED} urn name email pubkey",
    "SID": f"{SIGNED} prikey version shash decryptOK",
    "Asset": f"{SIGNED} owner name urn object_kind object_cookie compatibility upgradeState ownerid asAKF",
    "AssetRight": f"{SIGNED} asset owner participant access assetid ownerid participantid",
    "AssetKey": f"{SIGNED} asset owner participant keysequence keymaterial allowed assetid ownerid participantid",
    "AssetRequest": f"{SIGNED} asset participant pAsset disposition assetid participantid",
    "AssetFeature": f"{SIGNED} asset owner name scope compatibility assetid ownerid appliesToMe",
    "AppData": f"{SIGNED} app owner asset name value ownerid assetid",
}


class Module(unittest.TestCase):
    def setUp(self):
        self.client = self.enterContext(Client())

    def test_has_all_names(self):
        expected = {name: set(members.split()) for name, members in CLASSES.items()}
        for name, members in RECORDS.items():
            expected[name] = set((IN_ALL_RECORDS + members).split())
            expected[name + "List"] = {"append", "extend"}
        expected.update({name: set() for name in FUNCTIONS})
        found = self.client.evaluate(
            "{name: {m for m in vars(value) if m[0] != '_'} if isinstance(value, type) else set()"
            " for name, value in vars(__import__('daxelmeta')).items() if name[0] != '_'}"
        )
        self.maxDiff = None
        self.assertEqual(found, expected)

    def test_explains_itself(self):
        """Every name that help() lists, and what its arguments are."""
        self.client.run("""
import daxelmeta
unexplained = [
    f"{owner.__name__}.{name}"
    for owner in [daxelmeta] + [value for value in vars(daxelmeta).values() if isinstance(value, type)]
    for name, member in vars(owner).items()
    if name[0] != "_" and not isinstance(member, (str, int))
    and (not getattr(member, "__func__", member).__doc__ or "arg1" in getattr(member, "__func__", member).__doc__)
]
""")
        self.assertEqual(self.client.evaluate("unexplained"), [])

    def test_shares_records_and_lists_with_the_session(self):
        self.client.run(
            "asset = Asset(); asset.name = 'made here'\n"
            "getMyAssets().append(asset); getMyAssets().append(None); getMyAssets().extend([Asset()])\n"
            "request = AssetRequest(); request.pAsset = asset; getMyRequests().append(request)\n"
        )
        self.assertEqual(
            self.client.evaluate(
                "(len(getMyAssets()), asset in getMyAssets(), getMyAssets()[0].name, getMyAssets()[1],"
                " hash(getMyRequests()[0].pAsset) == asset.address, [a.name for a in getMyAssets()[:1]])"
            ),
            (3, True, "made here", None, True, ["made here"]),
        )
        self.client.run("request.pAsset = None")
        self.assertIsNone(self.client.evaluate("getMyRequests()[0].pAsset"))
        for wrong in ("getMyPID().id = 'text'", "request.pAsset = PID()", "asset.stem = 'x'", "restoreAll([])"):
            with self.assertRaises(RuntimeError, msg=wrong):
                self.client.run(wrong)

    def test_lets_scripts_change_the_lists_that_they_go_through(self):
        self.client.run("""
docs = Asset(); docs.urn = "docs"; getMyAssets().append(docs)
for name in "abc":
    request = AssetRequest(); request.asset = "docs"; request.participant = name; getMyRequests().append(request)
for request in getMyRequests():
    respondToRequest(request, "deny")
for right in getMyRights():
    getMyRights().append(AssetRight())
""")
        self.assertEqual(
            self.client.evaluate("(len(getMyRequests()), [right.participant for right in getMyRights()])"),
            (0, ["a", "b", "c", "", "", ""]),
        )

    def test_has_lists_that_behave_like_pythons_own(self):
        """Also when the list changes while its index or a new value is worked out."""
        self.client.run("""
class Last:
    def __init__(self, l):
        self.l = l
    def __index__(self):
        del self.l[2:]
        return 5

def outcome(kind, statement):
    l, r = kind(), None
    l.extend("abcdef")
    names = {"l": l, "last": Last(l)}
    try:
        exec(statement, names)
    except Exception as error:
        r = type(error).__name__
    r = names.get("r", r)
    return list(l), r if isinstance(r, (str, tuple, type(None))) else list(r)
""")
        for statement in """
            l[1:3] = "xyz"; l[4:2] = "x"; l[::2] = "xyz"; l[::2] = "x"; l[1:] = []; l[2:2] = l; l[-1] = "x"; l[6] = "x"
            l[None] = "x"; l[1:3] = 7; del l[::2]; del l[4::-3]; del l[-2:]; del l[-1]; del l[-7]; l.extend(l)
            r = l[::-1]; r = l[5:1:-2]; r = l[9:]; r = l[-6]; r = l[-7]; r = ("a" in l, 7 in l); l[last] = "x"
            l[last:] = "x"; l[:last] = "x"; del l[last]; r = l[last]
        """.replace("\n", ";").split(";"):
            with self.subTest(statement.strip()):
                own, modules = self.client.evaluate(
                    "[outcome(kind, statement) for kind in (list, StringVector)]", statement=statement.strip()
                )
                self.assertEqual(modules, own)

    def test_lets_threads_change_lists_while_others_go_through_them(self):
        self.client.run("""
import sys, threading
sys.setswitchinterval(1e-6)
lists = [getMyAssets(), SerialList(), StringVector()]
values = [Asset(), Serial(), "text"]
rounds = []

def change():
    while len(rounds) < 300:
        for l, value in zip(lists, values):
            l.extend([value] * 50)
            del l[:]

threads = [threading.Thread(target=change) for _ in range(3)]
for thread in threads:
    thread.start()
while len(rounds) < 300:
    rounds.append([[value for value in l] for l in lists] + [l[1:] for l in lists])
for thread in threads:
    thread.join()
for l, value in zip(lists, values):
    l.append(value)
    for value in l:
        del l[:]
        l.extend([value] * 100)
""")

    def test_takes_and_gives_texts_and_bytes(self):
        for text in ("'Grüße'", "'Grüße'.encode()"):
            self.assertEqual(self.client.evaluate(f"passwordDecrypt(passwordEncrypt({text}, 'x'), b'x')"), "Grüße")
        garbled = self.client.evaluate(r"passwordDecrypt(passwordEncrypt(b'\xff\x00\xfe', 'x'), 'x')")
        self.assertEqual(garbled.encode(errors="surrogateescape"), b"\xff\x00\xfe")
        self.assertEqual(self.client.PBKDF2_HMAC_SHA1("password", "salt", 1, 3), bytes.fromhex("0c60c8"))

    def test_raises_its_own_exception(self):
        self.client.run("""
import traceback
try:
    signText("x")
except Exception as raised:
    error = raised
""")
        self.assertEqual(
            self.client.evaluate("(type(error) is DaxelException, error.category, error.args, error.httpCode)"),
            (True, "Internal Error", ("Unable to sign text - private key not set - must login.",), 0),
        )
        self.assertEqual(self.client.evaluate("(DaxelException().message, DaxelException().curlCode)"), ("", 0))


class Log(ServiceCase):
    def test_stays_out_of_a_file_that_has_the_number_of_a_closed_console(self):
        with tempfile.NamedTemporaryFile() as file:
            run_client("-c", """
import os, sys
os.close(1)
from daxelmeta import *

assert os.open(sys.argv[1], os.O_WRONLY) == 1
setPrefix(sys.argv[2])
setCertFile(sys.argv[3])
DCSR().get("challenge")
""", file.name, self.service.prefix, self.service.ca_file)
            self.assertEqual(file.read(), b"")

    def test_holds_no_secrets(self):
        with Client(self.service, log_level=5) as owner:
            owner.createAccount("owner@example.org", "Owner", "open sesame", "")
            owner.findOrAddAsset("Docs", "dropbox", "c1")
            owner.run("getMyDevice().recovery_code = 'recover me'; getMyDevice().urn = 'here'; getMyDevice().changed()")
            owner.sync(True)
            secrets = owner.evaluate("[decryptSessionKey(key.keymaterial) for key in getMyKeys()]")
            secrets += ["open sesame", "even more", "recover me", owner.lastAuthHeader().split()[-1]]
            self.service.prepare_answer(status=200, body='{"access_token": "half an answer', path="challenge", skip=1)
            self.service.expire_tokens()
            with self.assertRaises(Refused):
                owner.sync(True)
            owner.changePassword("open sesame", "even more")
            secrets.append(owner.lastAuthHeader().split()[-1])
            self.assertEqual(owner.expireToken(), 1)
            owner.sync(True)
        self.assertIn("HTTP Response: ", owner.log)
        self.assertIn("sending auth header: ", owner.log)
        for secret in [*secrets, "half an answer"]:
            self.assertNotIn(secret, owner.log)
        self.assertGreater(len(secrets), 6)


if __name__ == "__main__":
    unittest.main()
