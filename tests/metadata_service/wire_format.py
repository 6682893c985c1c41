"""The form of requests: which members a record has, and what its signature covers.

Nothing here knows the client: it is judged by another crypto library.
"""

import json
from base64 import b64decode
from functools import lru_cache

from Cryptodome.Hash import SHA512
from Cryptodome.PublicKey import RSA
from Cryptodome.Signature import pss

SIGNED_MEMBERS = {
    "pid": "email name pubkey revision urn",
    "user": "revision sproxy",
    "device": "name owner owner_disabled platform_type revision urn",
    "sid": "prikey revision shash version",
    "asset": "name object_cookie object_kind owner revision urn",
    "assetkey": "asset keymaterial keysequence owner participant revision",
    "assetright": "access asset owner participant revision",
    "assetrequest": "asset participant revision",
    "assetfeature": "asset compatibility name owner revision scope",
    "appdata": "app asset name owner revision value",
}
MEMBERS_BESIDE = {"user": ["email_pending"], "device": ["daxel_version", "recovery_code"]}


class Refusal(Exception):
    def __init__(self, status, message, reason="Refused"):
        super().__init__(message)
        self.status, self.answer = status, {"Message": message, "reason": reason}


def parse_body(text):
    """Signatures cover the compact form, so anything else on the wire is a fault of the client."""
    sent = json.loads(text)
    if compact(sent) + b"\n" != text:
        raise Refusal(400, "The body is not compact, sorted and closed by a line feed")
    return sent


def check_members(word, sent, key):
    expected = {"id", "record", "signature", *MEMBERS_BESIDE.get(word, [])}
    if sent.keys() != expected or sent["record"].keys() != set(SIGNED_MEMBERS[word].split()) or sent["id"] != key:
        raise Refusal(400, f"Wrong members in this {word}")


def check_signature(sent, pubkey):
    if not verifies(compact(sent["record"]), sent["signature"], pubkey):
        raise Refusal(400, "Wrong signature")


@lru_cache(None)
def public_key(text):
    if not text.startswith("V2-"):
        raise ValueError("public key without its tag")
    return RSA.import_key(b64decode(text[3:], validate=True))


def verifies(text, signature, pubkey):
    try:
        if not signature.startswith("V2-"):
            return False
        pss.new(public_key(pubkey), salt_bytes=64).verify(SHA512.new(text), b64decode(signature[3:], validate=True))
        return True
    except ValueError:
        return False


def compact(value):
    return json.dumps(value, sort_keys=True, separators=(",", ":"), ensure_ascii=False).encode()
