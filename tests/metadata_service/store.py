"""What the service keeps for its accounts, and who may see and change it."""

import re
import secrets
from base64 import b64encode
from hashlib import sha1
from urllib.parse import unquote_plus

from wire_format import SIGNED_MEMBERS, Refusal, check_members, check_signature, parse_body, verifies

# The signed members that tell a record from its siblings; a device has to differ only from those of its account.
URN_MEMBERS = {
    "device": "urn",
    "asset": "urn",
    "assetkey": "asset participant keysequence",
    "assetright": "asset participant",
    "assetrequest": "asset participant",
    "assetfeature": "asset name scope",
    "appdata": "app owner asset name",
}


class Record:
    """One stored object as it is answered, and what the service itself goes by: lies in the answer leave that alone."""

    def __init__(self, word, maker, body, urn=None, asset=None, participant=0):
        self.word, self.maker, self.body = word, maker, body
        self.urn, self.asset, self.participant = urn, asset, participant
        self.guests = {}  # of an asset: how many rights and requests an account has on it
        self.private = body.get("record", {}).get("object_kind") == "priv"


class Store:
    def __init__(self, prefix, address, sid_folder):
        self.prefix, self.address, self.sid_folder = prefix, address, sid_folder
        self.records = {word: {} for word in [*SIGNED_MEMBERS, "xpid", "sproxy"]}  # word -> id -> Record
        self.by_urn = {}
        self.accounts = {}  # by e-mail address and by the urn of the public identity
        self.former_sids = {}  # by account and key; see Control.mishandle_sids
        self.sid_faults = {}
        self.second_identities = None  # see Control.take_second_identities
        self.last_id = {}
        self.challenges, self.tokens = set(), {}
        self.sid_writes_need_token = False
        self.manners = set()  # see Control.adopt

    def handle(self, method, address, token, text):
        """Answers one request with a status and a JSON value, or raises a Refusal."""
        caller = self.tokens.get(token)
        sent = parse_body(text) if text else None
        if address.startswith(self.sid_folder):
            account, key = [unquote_plus(part) for part in address[len(self.sid_folder) :].split("/")[:2]]
            return self.handle_sid(method, int(account), key, caller, sent)
        if not address.startswith(self.prefix):
            raise Refusal(404, "No such address")
        path, _, query = address[len(self.prefix) :].partition("?")
        word, key = [unquote_plus(part) for part in f"{path}/".split("/")[:2]]

        if word == "challenge":
            return self.hand_out_challenge() if method == "GET" else self.log_in(sent)
        if word == "tokenexpire":
            self.tokens.pop(key, None)
            return 200, {}
        if word == "sproxy" and method == "GET":
            return 200, self.find("sproxy", key).body
        if word == "pid" and method == "POST":
            return self.create_account(sent)

        if caller is None:
            raise Refusal(401, "Log in first")
        if word == "etag" and method == "GET" and key == str(caller):
            etag = {"etag": self.find("user", caller).body["etag"]}
            return 200, etag if "etags without id" in self.manners else {**etag, "id": caller}
        if word not in self.records or word in ("sid", "sproxy"):
            raise Refusal(404, "No such address")
        if method == "GET" and not key:
            return 200, self.listed(caller, word, query)
        if method == "GET":
            return 200, self.readable(caller, word, key).body
        if method == "POST" and not key and word in URN_MEMBERS:
            return self.create(caller, word, sent)
        if method == "PUT" and key:
            return self.replace(caller, self.changeable(caller, word, key), sent)
        if method == "DELETE" and key:
            return self.delete(caller, self.changeable(caller, word, key))
        raise Refusal(405, "Not for this address")

    def hand_out_challenge(self):
        challenge = secrets.token_urlsafe(24)
        self.challenges.add(challenge)
        return 200, {"challenge": challenge}

    def log_in(self, sent):
        unknown = sent.keys() - {"challenge", "signature", "id", "email", "appVersion", "deviceId", "platform"}
        if unknown or ("id" in sent) == ("email" in sent):
            raise Refusal(400, "Wrong members in the answer to the challenge")
        if sent["challenge"] not in self.challenges:
            raise Refusal(401, "Unknown challenge")
        self.challenges.remove(sent["challenge"])
        account = sent.get("id") or self.accounts.get(sent["email"])
        pid = self.records["pid"].get(account)
        if not pid or not verifies(sent["challenge"].encode(), sent["signature"], pid.body["record"]["pubkey"]):
            raise Refusal(401, "Wrong signature")
        token = secrets.token_urlsafe(24)
        self.tokens[token] = account
        return 200, {"access_token": token, "id": account}

    def create_account(self, sent):
        check_members("pid", sent, 0)
        record = sent["record"]
        check_signature(sent, record["pubkey"])
        if record["urn"] != b64encode(sha1(record["pubkey"].encode()).digest()).decode().replace("/", ","):
            raise Refusal(400, "The urn is not that of the public key")
        if record["email"] in self.accounts or record["urn"] in self.accounts:
            raise Refusal(409, "There is such an account", "Exists")

        account = self.new_id("pid")
        body = {**sent, "id": account}
        self.accounts[record["email"]] = self.accounts[record["urn"]] = account
        self.records["pid"][account] = Record("pid", account, body)
        self.records["xpid"][account] = Record("xpid", account, dict(body))
        sid_url = f"{self.address}{self.sid_folder}{account}"
        self.records["sproxy"][record["email"]] = Record(
            "sproxy", account, {"email": record["email"], "sproxy": None, "url": sid_url}
        )
        self.records["user"][account] = Record("user", account, {
            "id": account, "record": {"revision": 0, "sproxy": None}, "signature": "", "owner": record["urn"], "etag": 1,
            "authenticated": True, "allow_access": True, "email_pending": False, "sidurl": sid_url, "ownerid": account,
        })
        return 201, body

    def handle_sid(self, method, account, key, caller, sent):
        """An account has one secret identity. The next one takes its place, and is filed under a key of its own."""
        newest = self.records["sid"].get(account)
        held = newest if newest and newest.body["id"] == key else self.former_sids.get((account, key))
        if method not in ("GET", "POST", "PUT") or account not in self.records["pid"]:
            raise Refusal(404, "No such address")
        if method != "POST" and not held:
            raise Refusal(404, "Nothing is filed under this key")
        if method == "GET":
            return 200, held.body
        if self.sid_writes_need_token and caller != account:
            raise Refusal(401, "Log in first")
        check_members("sid", sent, key)
        check_signature(sent, self.records["pid"][account].body["record"]["pubkey"])
        if newest and method == "POST" and not self.second_identities:
            raise Refusal(409, "There is one already", "Exists")
        if held and sent["record"]["revision"] <= held.body["record"]["revision"]:
            raise Refusal(409, "There is a newer one", "Revision")
        return (200 if held else 201), self.file_sid(account, key, newest, sent)

    def file_sid(self, account, former_key, newest, sent):
        if newest:
            self.former_sids[account, newest.body["id"]] = newest
        if not self.sid_faults.get("keep"):
            replaces_newest = newest and not former_key and self.second_identities == "replace"
            self.former_sids.pop((account, newest.body["id"] if replaces_newest else former_key), None)
        key = former_key if former_key and self.sid_faults.get("misfile") else sent["record"]["shash"]
        self.former_sids.pop((account, key), None)
        stored = answer = {**sent, "id": key}
        if self.sid_faults.get("damage"):
            self.sid_faults["damage"] -= 1
            stored = {**stored, "record": {**sent["record"], "prikey": sent["record"]["prikey"][:-100]}}
        self.records["sid"][account] = Record("sid", account, stored)
        return stored if self.sid_faults.get("show_damage") else answer

    def create(self, caller, word, sent):
        check_members(word, sent, 0)
        check_signature(sent, self.records["pid"][caller].body["record"]["pubkey"])
        if self.urn_of(caller, word, sent["record"]) in self.by_urn:
            raise Refusal(409, "There is such a record", "Revision")
        record = self.add(caller, word, sent)
        self.count(caller, self.onlookers(caller, record))
        request = self.by_urn.get(("assetrequest", *record.urn[1:])) if word == "assetright" else None
        if request and "no answered requests" in self.manners:
            self.delete(caller, request)
        return 201, record.body

    def add(self, maker, word, sent):
        """Stores a record as it stands."""
        signed = sent["record"]
        asset = self.by_urn.get(("asset", signed["asset"])) if "asset" in signed else None
        if "asset" in signed and not asset:
            raise Refusal(404, "Unknown asset")
        numbers = {"assetid": asset.body["id"]} if asset else {}
        for member in signed.keys() & {"owner", "participant"}:
            numbers[member + "id"] = self.accounts.get(signed[member], 0)
        body = {**sent, **numbers, "id": self.new_id(word)}
        if word == "device":
            body["allow_access"] = True
        record = Record(word, maker, body, self.urn_of(maker, word, signed), asset, numbers.get("participantid", 0))
        self.records[word][body["id"]] = self.by_urn[record.urn] = record
        if word in ("assetright", "assetrequest"):
            asset.guests[record.participant] = asset.guests.get(record.participant, 0) + 1
        return record

    def replace(self, caller, record, sent):
        check_members(record.word, sent, record.body["id"])
        check_signature(sent, self.records["pid"][caller].body["record"]["pubkey"])
        if sent["record"]["revision"] <= record.body["record"]["revision"]:
            raise Refusal(409, "There is a newer one", "Revision")
        record.body.update(sent)
        if record.word == "user":
            email = self.records["pid"][caller].body["record"]["email"]
            self.records["sproxy"][email].body["sproxy"] = sent["record"]["sproxy"]
        if record.word == "pid":
            self.records["xpid"][caller].body.update(sent)
        self.count(caller, self.onlookers(caller, record))
        return 200, record.body

    def delete(self, caller, record):
        onlookers = self.onlookers(caller, record)
        for gone in [record, *self.records_of(record)]:
            del self.records[gone.word][gone.body["id"]]
            self.by_urn.pop(gone.urn, None)
        if record.word in ("assetright", "assetrequest"):
            record.asset.guests[record.participant] -= 1
        self.count(caller, onlookers)
        return 200, {}

    def records_of(self, asset):
        return [record for records in self.records.values() for record in records.values() if record.asset is asset]

    def listed(self, caller, word, query):
        conditions = re.findall(r"(\w+) eq '((?:[^']|'')*)'", unquote_plus(query.removeprefix("$filter=")))
        if bool(query) != bool(conditions):
            raise Refusal(400, "Unreadable filter")
        known = self.known_identities(caller) if word == "xpid" else ()
        unreadable = {"id": 1000000, "record": {"revision": "first"}, "signature": ""}
        return [unreadable] * ("unreadable records" in self.manners) + [
            record.body
            for record in self.records[word].values()
            if (record.maker in known if word == "xpid" else self.sees(caller, record))
            and all(
                str({**record.body, **record.body["record"]}.get(key)) == value.replace("''", "'")
                for key, value in conditions
            )
        ]

    def sees(self, account, record):
        if record.asset is None and record.word != "asset":
            return record.maker == account
        asset = record.asset or record
        if asset.maker == account:
            return True
        if record.word in ("assetkey", "assetright", "assetrequest"):
            return record.participant == account
        return bool(asset.guests.get(account)) and not asset.private

    def known_identities(self, account):
        known = {account} | {asset.maker for asset in self.records["asset"].values() if self.sees(account, asset)}
        for word in ("assetright", "assetrequest"):
            known |= {record.participant for record in self.records[word].values() if self.sees(account, record)}
        return known

    def onlookers(self, caller, record):
        return [account for account in self.records["pid"] if account != caller and self.sees(account, record)]

    def count(self, caller, onlookers):
        for account in [caller, *onlookers]:
            self.records["user"][account].body["etag"] += 1

    def find(self, word, key):
        record = self.records[word].get(key if word == "sproxy" else int(key))
        if not record:
            raise Refusal(404, "No such record")
        return record

    def readable(self, caller, word, key):
        record = self.find(word, key)
        if word not in ("xpid", "asset") and not self.sees(caller, record):
            raise Refusal(403, "Not yours to see")
        return record

    def changeable(self, caller, word, key):
        record = self.find(word, key)
        if word == "xpid" or caller not in (record.maker, record.asset and record.asset.maker):
            raise Refusal(403, "Not yours to change")
        return record

    def new_id(self, word):
        self.last_id[word] = self.last_id.get(word, 0) + 1
        return self.last_id[word]

    @staticmethod
    def urn_of(maker, word, signed):
        return (word, *[signed[member] for member in URN_MEMBERS[word].split()], *([maker] if word == "device" else []))
