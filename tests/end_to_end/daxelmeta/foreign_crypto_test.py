"""What the client signs, wraps and encrypts is read by another crypto library, and the other way round."""

import hashlib
import json
import unittest
from base64 import b64decode, b64encode

from Cryptodome.Cipher import AES, PKCS1_OAEP
from Cryptodome.Hash import SHA512
from Cryptodome.PublicKey import RSA
from Cryptodome.Signature import pss
from Cryptodome.Util.asn1 import DerSequence
from Cryptodome.Util.Padding import pad, unpad

from client_process import ServiceCase

TEXT = "Grüße, мир, 世界"
PASSWORD = "Пароль"


def tagged(data):
    return "V2-" + b64encode(data).decode()


def untagged(text):
    tag, data = text.split("-")
    assert tag == "V2"
    return b64decode(data)


def cipher(salt, rounds):
    key = hashlib.pbkdf2_hmac("sha256", PASSWORD.encode(), salt, rounds)
    return AES.new(key, AES.MODE_CBC, salt[:16])


def encrypt(data):
    salt = bytes(range(32))
    return f"{tagged(salt)}-1000-{b64encode(cipher(salt, 1000).encrypt(pad(data, 16))).decode()}"


def decrypt(text):
    tag, salt, rounds, data = text.split("-")
    assert tag == "V2"
    return cipher(b64decode(salt), int(rounds)).decrypt(b64decode(data))


class ForeignCrypto(ServiceCase):
    def setUp(self):
        super().setUp()
        self.client = self.client()
        self.client.createAccount("owner@example.org", TEXT, PASSWORD, "")
        self.key = RSA.import_key(unpad(decrypt(self.client.evaluate("getMySID().prikey")), 16))

    def test_knows_the_key_pair(self):
        public_key = DerSequence([self.key.n, self.key.e]).encode()
        self.assertEqual((self.key.size_in_bits(), self.key.e), (2048, 65537))
        self.assertEqual(self.client.getPubkey(), tagged(public_key))

    def test_agrees_on_signatures(self):
        signature = untagged(self.client.signText(TEXT))
        pss.new(self.key, salt_bytes=64).verify(SHA512.new(TEXT.encode()), signature)
        signature = tagged(pss.new(self.key, salt_bytes=64).sign(SHA512.new(TEXT.encode())))
        self.assertTrue(self.client.verifyMyText(TEXT, signature))

        name, signature = self.client.evaluate("(getMyPID().toJSON(True), getMyPID().signature)")
        record = json.dumps(json.loads(name)["record"], sort_keys=True, separators=(",", ":"), ensure_ascii=False)
        self.assertIn(TEXT, record)
        pss.new(self.key, salt_bytes=64).verify(SHA512.new(record.encode()), untagged(signature))

    def test_agrees_on_wrapped_keys(self):
        other = RSA.generate(3072)
        wrapped = self.client.encryptSessionKey(TEXT, tagged(DerSequence([other.n, other.e]).encode()))
        self.assertEqual(PKCS1_OAEP.new(other).decrypt(untagged(wrapped)).decode(), TEXT)
        wrapped = tagged(PKCS1_OAEP.new(self.key).encrypt(TEXT.encode()))
        self.assertEqual(self.client.decryptSessionKey(wrapped), TEXT)

    def test_agrees_on_passwords(self):
        self.assertEqual(unpad(decrypt(self.client.passwordEncrypt(TEXT, PASSWORD)), 16).decode(), TEXT)
        self.assertEqual(self.client.passwordDecrypt(encrypt(TEXT.encode()), PASSWORD), TEXT)
        sinfo = decrypt(self.client.evaluate("getMyUser().sproxy"))
        key = tagged(hashlib.pbkdf2_hmac("sha256", PASSWORD.encode(), sinfo, 50_000)).replace("/", ",")
        self.assertEqual(self.client.evaluate("getMySID().id"), key)
        self.assertEqual(self.client.sinfoHash(sinfo, PASSWORD), key)
        self.assertEqual(self.client.sinfoDecrypt(self.client.sinfoEncrypt(sinfo, PASSWORD), PASSWORD), sinfo)


if __name__ == "__main__":
    unittest.main()
