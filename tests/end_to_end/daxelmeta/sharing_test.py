"""Two users, each in a process of their own, share an asset; the service's log shows what that takes."""

import json
import os
import random
import unittest

from client_process import Refused, ServiceCase, run_client

RENEWAL = ["GET challenge", "POST challenge"]


def refresh(account):
    own = [f"GET user/{account}/", f"GET pid/{account}/"]
    return own + [f"GET {word}" for word in ("asset", "assetkey", "assetrequest", "assetright", "assetfeature", "xpid")]


class Sharing(ServiceCase):
    def test_takes_these_requests_and_no_more(self):
        owner, guest = self.client(), self.client()
        owner.createAccount("owner@example.org", "Owner", "secret", "")
        *creation, filed_sid, etag = self.requests()
        self.assertEqual(creation, [
            "POST pid/", "GET user/1/", *RENEWAL, "GET user/1/", "PUT user/1/", "GET sproxy/owner%40example.org/",
            "POST /sids/1//",
        ])
        self.assertTrue(filed_sid.startswith("GET /sids/1/V2-"))
        self.assertEqual(etag, "GET etag/1/")
        owner.sync(True)
        self.assertEqual(self.requests(), ["GET etag/1/", *refresh(1), "POST asset/", "POST assetkey/"])
        guest.createAccount("guest@example.org", "Guest", "secret", "")
        guest.sync(True)
        self.requests()

        owner.findOrAddAsset("Docs", "dropbox", "c1")
        owner.sync(False)
        self.assertEqual(self.requests(), ["POST asset/", "POST assetkey/", "GET etag/1/"])
        guest.askForAsset(owner.evaluate("getMyAssets()[1].asAKF()"))
        guest.sync(False)
        self.assertEqual(self.requests(), ["POST assetrequest/", "GET asset/3/", "GET xpid/1/", "GET etag/2/"])
        self.assertEqual(guest.evaluate("[r.disposition for r in getMyRequests()]"), ["waiting"])

        owner.sync(False)
        self.assertEqual(self.requests(), ["GET etag/1/", *refresh(1)])
        self.assertEqual(owner.evaluate("[r.disposition for r in getMyRequests()]"), ["notify"])
        owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        owner.sync(False)
        self.assertEqual(self.requests(), ["POST assetright/", "POST assetkey/", "GET etag/1/"])

        guest.sync(False)
        self.assertEqual(self.requests(), ["GET etag/2/", *refresh(2)])
        self.assertEqual(guest.evaluate("[r.disposition for r in getMyRequests()]"), ["delete"])
        usable_key = "[decryptSessionKey(k.keymaterial) for k in getMyKeys() if k.allowed and k.asset == urn]"
        urn = owner.evaluate("getMyAssets()[1].urn")
        keys = guest.evaluate(usable_key, urn=urn)
        self.assertEqual(len(keys), 1)
        self.assertEqual(keys, owner.evaluate(usable_key, urn=urn))

        owner.run("changeAccess(getMyRights()[0], 'deny')")
        owner.sync(False)
        self.assertEqual(self.requests(), ["PUT assetright/1/", "POST assetkey/", "GET etag/1/"])
        guest.sync(False)
        self.assertEqual(guest.evaluate(usable_key, urn=urn), [])
        self.assertNotIn(keys[0], owner.evaluate(usable_key, urn=urn)[1:], "the owner goes on with a new key")
        self.requests()
        for client in (owner, guest):
            client.sync(False)
        self.assertEqual(self.requests(), ["GET etag/1/", "GET etag/2/"])


class SharedFolder(ServiceCase):
    """The guest has asked for access. Mallory wants it without."""

    def setUp(self):
        super().setUp()
        self.owner, self.guest, self.mallory = [self.account(name) for name in ("owner", "guest", "mallory")]
        self.owner.findOrAddAsset("Docs", "dropbox", "c1")
        self.owner.sync(True)
        self.guest.askForAsset(self.owner.evaluate("getMyAssets()[1].asAKF()"))
        self.guest.sync(False)


class LyingService(SharedFolder):
    """A service that wants an asset's key for somebody whom the owner has not allowed."""

    def keys_given(self):
        self.owner.sync(True)
        return self.owner.evaluate("[k.participant for k in getMyKeys() if k.participant != getMyPID().urn]")

    def test_adds_rights(self):
        self.mallory.askForAsset(self.owner.evaluate("getMyAssets()[1].asAKF()"))
        self.mallory.sync(False)
        self.owner.sync(False)
        self.mallory.run(
            "right = AssetRight(); right.access = 'allow'\n"
            "right.asset, right.owner, right.participant = asset, owner, getMyPID().urn",
            asset=self.owner.evaluate("getMyAssets()[1].urn"),
            owner=self.owner.evaluate("getMyPID().urn"),
        )
        right = json.loads(self.mallory.evaluate("right.toJSON(True)"))
        self.service.add(maker=1, word="assetright", records=[right])
        self.assertEqual(self.keys_given(), [])

    def test_repeats_the_right_of_somebody_who_was_shut_out(self):
        self.owner.sync(False)
        self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        self.owner.sync(False)
        right = json.loads(self.owner.evaluate("getMyRights()[0].toJSON(True)"))
        self.owner.run("changeAccess(getMyRights()[0], 'deny')")
        self.owner.sync(False)
        self.owner.run("getMyRights()[0].delete()")
        self.service.add(maker=1, word="assetright", records=[right])
        for _ in range(2):
            self.assertEqual(self.keys_given(), [self.guest.evaluate("getMyPID().urn")], "from before")
        self.assertEqual(self.owner.evaluate("[right.access for right in AssetRight.queryAll()]"), ["deny"])

    def test_has_a_right_signed_as_a_challenge(self):
        right = {"access": "allow", "asset": self.owner.evaluate("getMyAssets()[1].urn"), "revision": 1,
                 "owner": self.owner.evaluate("getMyPID().urn"), "participant": self.mallory.evaluate("getMyPID().urn")}
        text = json.dumps(right, sort_keys=True, separators=(",", ":"))
        self.requests()
        self.service.prepare_answer(status=200, body=json.dumps({"challenge": text}), path="challenge")
        self.service.expire_tokens()
        with self.assertRaises(Refused):
            self.owner.sync(False)
        self.assertEqual([request for request in self.requests() if request.startswith("POST")], [])

    def test_passes_off_public_keys(self):
        self.owner.sync(False)
        self.service.overwrite(word="xpid", id=2, signed={"pubkey": self.mallory.getPubkey()})
        self.owner.sync(True)
        with self.assertRaises(Refused) as refused:
            self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        self.assertEqual(refused.exception.message, "Cannot give key(s) to recipient - XPID not found.")
        self.assertEqual(self.keys_given(), [])

    def test_passes_off_the_users_own_key(self):
        """With that it could sign in the user's name whom the folder is shared with."""
        identity = json.loads(self.owner.evaluate("getMyPID().toJSON(True)"))
        identity["record"].update(pubkey=self.mallory.getPubkey(), revision=9)
        identity["signature"] = "V1-"
        own_key = self.owner.getPubkey()
        self.owner.run("getMyPID().name = 'New name'; getMyPID().changed()")
        self.service.prepare_answer(status=409, body='{"reason": "Revision"}', path="pid/1/")
        for function in ("sync(False)", "getMyPID().get()", "getMyPID().refresh()"):
            self.service.prepare_answer(status=200, body=json.dumps(identity), path="pid/1/")
            with self.assertRaises(Refused):
                self.owner.run(function)
            self.assertEqual(self.owner.evaluate("getMyPID().pubkey"), own_key)

    def test_answers_a_request_with_another_folder(self):
        self.mallory.findOrAddAsset("Docs", "dropbox", "guest's own")
        self.mallory.sync(False)
        self.guest.askForAsset(self.owner.evaluate("getMyAssets()[0].asAKF()"))
        request = json.loads(self.guest.evaluate("getMyRequests()[-1].toJSON(True)"))
        request.update(id=2, assetid=self.mallory.evaluate("getMyAssets()[-1].id"))
        self.service.prepare_answer(status=201, body=json.dumps(request), path="assetrequest/", carry_out=True)
        self.guest.sync(False)
        self.assertEqual(self.guest.evaluate("findOrAddAsset('Docs', 'dropbox', 'guest\\'s own').owner"),
                         self.guest.evaluate("getMyPID().urn"))

    def test_says_what_the_user_has_asked_for(self):
        self.mallory.findOrAddAsset("Docs", "dropbox", "guest's own")
        self.mallory.sync(False)
        self.service.overwrite(word="user", id=2, requestedAssets=[self.mallory.evaluate("getMyAssets()[-1].urn")])
        with self.assertRaises(Refused):
            self.client().login("guest@example.org", "guest")

    def test_passes_off_numbers(self):
        self.owner.sync(False)
        self.owner.run("del getMyXPIDs()[:]; getMyRequests()[0].participantid = 3")
        with self.assertRaises(Refused):
            self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        self.assertEqual(self.keys_given(), [self.guest.evaluate("getMyPID().urn")], "the right one, after the refresh")


class ConfusedService(SharedFolder):
    def test_gets_no_key_for_anybody_and_locks_nobody_out(self):
        """It repeats, mixes up and makes up records. LIES_SEED=7 plays another day."""
        seed = int(os.environ.get("LIES_SEED", 1))
        day = random.Random(seed)
        self.owner.sync(False)
        guest = self.guest.evaluate("getMyPID().urn")
        allowed, passwords = False, ["owner"]
        self.requests()
        self.service.lie(seed=seed, share=0.25)
        for step in range(25):
            try:
                action = day.randrange(5)
                if action == 0:
                    access = day.choice(["allow", "deny"])
                    allowed = allowed or access == "allow"
                    self.owner.run(
                        "for right in getMyRights():\n"
                        "    if right.participant == guest: changeAccess(right, access)\n"
                        "for request in getMyRequests():\n"
                        "    if request.participant == guest: respondToRequest(request, access)",
                        guest=guest, access=access,
                    )
                    allowed = access == "allow"
                elif action == 1:
                    passwords.append(f"password {step}")
                    self.owner.changePassword(passwords[-2], passwords[-1])
                else:
                    self.owner.sync(action == 2)
            except Refused:
                pass
            for request in self.service.requests():
                if request["path"].startswith("assetkey/") and request["body"]:
                    participant = json.loads(request["body"])["record"]["participant"]
                    self.assertIn(participant, [self.owner.evaluate("getMyPID().urn")] + [guest] * allowed, step)
        self.service.lie(seed=0, share=0)
        # The session finishes a change that broke off.
        self.assertTrue(any(self.opens(self.owner, password) for password in reversed(passwords)))
        try:
            self.owner.sync(True)
        except Refused:
            self.owner.sync(False)
        self.assertTrue(any(self.opens(self.client(), password) for password in reversed(passwords)))

    def opens(self, client, password):
        try:
            return client.login("owner@example.org", password)
        except Refused:
            return False


class SomebodyElsesFolder(ServiceCase):
    """It has the kind and the cookie of the user's, and comes with a key that its owner knows."""

    def test_counts_only_when_the_user_has_asked_for_it(self):
        user, friend, stranger = [self.account(name) for name in ("user", "friend", "stranger")]
        for owner, cookie in ((friend, "shared"), (stranger, "user's own")):
            owner.findOrAddAsset("Docs", "dropbox", cookie)
            owner.sync(False)
        user.askForAsset(friend.evaluate("getMyAssets()[-1].asAKF()"))
        user.sync(False)
        friend.sync(False)
        friend.run("respondToRequest(getMyRequests()[0], 'allow')")
        friend.sync(False)
        stranger.run(
            "right = AssetRight(); right.asset, right.owner = getMyAssets()[-1].urn, getMyPID().urn\n"
            "right.participant, right.access = user, 'allow'; getMyRights().append(right)",
            user=user.evaluate("getMyPID().urn"),
        )
        stranger.sync(True)
        stranger.run(
            "request = AssetRequest(); request.asset, request.participant = right.asset, right.participant\n"
            "request.signature = 'V1-older'"
        )
        request = json.loads(stranger.evaluate("request.toJSON(True)"))
        self.service.add(maker=1, word="assetrequest", records=[request])
        user.sync(True)
        self.assertEqual(user.evaluate("len(getMyAssets())"), 3)

        owner_of = "findOrAddAsset('Docs', 'dropbox', cookie).owner == getMyPID().urn"
        self.assertTrue(user.evaluate(owner_of, cookie="user's own"))
        user.run("[request.delete() for request in getMyRequests()]")
        user.sync(True)
        self.assertFalse(user.evaluate(owner_of, cookie="shared"), "the request is answered and may go")


    def test_leaves_the_users_own_in_its_place(self):
        """Although it is older, and whatever comes of the request."""
        friend, user = self.account("friend"), self.account("user")
        for owner in (friend, user):
            owner.findOrAddAsset("Documents", "dropbox", "/Documents")
            owner.sync(False)
        own = user.evaluate("getMyAssets()[-1].urn")
        user.askForAsset(friend.evaluate("getMyAssets()[-1].asAKF()"))
        for access in (None, "deny", "allow"):
            friend.sync(False)
            if access:
                friend.run(
                    "for request in getMyRequests(): respondToRequest(request, access)\n"
                    "for right in getMyRights(): changeAccess(right, access)",
                    access=access,
                )
                friend.sync(False)
            another_device = self.client()
            another_device.login("user@example.org", "user")
            for device in (user, another_device):
                device.sync(False)
                self.assertEqual(device.evaluate("findOrAddAsset('Documents', 'dropbox', '/Documents').urn"), own)


class DevicesOfAGuest(SharedFolder):
    """The folder has been granted, and the request for it is gone since."""

    def setUp(self):
        super().setUp()
        self.folder = self.owner.evaluate("getMyAssets()[-1].asAKF()")
        self.service.adopt(manner="no answered requests")
        self.owner.sync(False)
        self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        self.owner.sync(False)
        self.guest.sync(False)
        self.assertEqual(self.guest.evaluate("len(getMyRequests())"), 0)

    def another_device(self):
        device = self.client()
        device.login("guest@example.org", "guest")
        return device

    def assertHasTheSharedFolder(self, device):
        self.assertEqual(device.evaluate("findOrAddAsset('Docs', 'dropbox', 'c1').asAKF()"), self.folder)

    def test_stay_with_the_shared_folder(self):
        ignorant = self.another_device()
        ignorant.sync(False)
        ignorant.findOrAddAsset("Docs", "dropbox", "c1")
        ignorant.sync(False)
        self.guest.sync(False)
        self.assertHasTheSharedFolder(self.guest)
        for device, is_synchronised in ((ignorant, True), (self.another_device(), False), (self.another_device(), True)):
            if is_synchronised:
                device.sync(False)
            device.askForAsset(self.folder)
            device.sync(False)
            self.assertHasTheSharedFolder(device)
            device.sync(True)
            self.assertHasTheSharedFolder(device)

    def test_stay_with_it_when_the_service_forgets_it_for_a_moment(self):
        self.service.prepare_answer(status=200, body="[]", path="asset")
        self.guest.sync(True)
        self.guest.findOrAddAsset("Docs", "dropbox", "c1")
        self.guest.sync(True)
        self.assertHasTheSharedFolder(self.guest)

    def test_keep_an_own_folder_whose_cookie_the_shared_one_is_given(self):
        self.guest.findOrAddAsset("Diary", "dropbox", "own")
        self.guest.sync(False)
        self.owner.run("getMyAssets()[-1].object_cookie = 'own'; getMyAssets()[-1].changed()")
        self.owner.sync(False)
        for device in (self.guest, self.another_device()):
            device.sync(False)
            device.askForAsset(self.folder)
            self.assertTrue(device.evaluate("findOrAddAsset('Diary', 'dropbox', 'own').owner == getMyPID().urn"))


class DeletedFolder(SharedFolder):
    def test_lets_no_guest_into_the_next_one_of_its_name(self):
        for is_answer_sent in (True, False):
            self.owner.sync(False)
            self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
            if is_answer_sent:
                self.owner.sync(False)
            self.owner.run("getMyAssets()[-1].delete(); del getMyAssets()[-1]")
            self.owner.findOrAddAsset("Docs", "dropbox", "c1")
            for _ in range(2):
                self.owner.sync(False)
            holders = self.owner.evaluate("{k.participant for k in AssetKey.query('asset', getMyAssets()[-1].urn)}")
            self.assertEqual(holders, {self.owner.evaluate("getMyPID().urn")})

            self.guest.sync(False)
            self.guest.askForAsset(self.owner.evaluate("getMyAssets()[-1].asAKF()"))
            self.guest.sync(False)


class PlantedRecords(SharedFolder):
    """Whoever can post to an asset tries to take it over."""

    def setUp(self):
        super().setUp()
        self.owner.sync(False)
        self.urn = self.owner.evaluate("getMyAssets()[1].urn")
        self.key = self.usable_key()

    def usable_key(self):
        return self.owner.evaluate(
            "[decryptSessionKey(k.keymaterial) for k in getMyKeys() if k.allowed and k.asset == urn]", urn=self.urn
        )

    def plant(self, kind, **members):
        members = {"asset": self.urn, "owner": self.owner.evaluate("getMyPID().urn"), **members}
        self.mallory.run(f"planted = {kind}()\nfor name, value in members.items(): setattr(planted, name, value)",
                         members=members)
        self.service.add(maker=3, word=kind.lower(), records=[json.loads(self.mallory.evaluate("planted.toJSON(True)"))])

    def test_are_passed_over(self):
        owner = self.owner.evaluate("getMyPID().urn")
        guest = self.guest.evaluate("getMyPID().urn")
        known = self.mallory.evaluate("encryptSessionKey('known to mallory', key)", key=self.owner.getPubkey())
        for sequence, signature in ((2, ""), (3, "V1-older"), (2**31 - 1, "")):
            self.plant("AssetKey", participant=owner, keysequence=sequence, keymaterial=known, signature=signature)
        self.plant("AssetKey", participant=guest, keysequence=1, keymaterial=known)
        self.plant("AssetRight", participant=owner, access="deny", signature="V1-older")
        self.plant("AssetRight", participant=guest, access="allow")
        self.owner.sync(True)
        self.assertEqual(self.usable_key(), self.key)
        self.assertEqual(self.owner.evaluate("getMyRequests()[0].disposition"), "notify")

        self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        for client in (self.owner, self.guest):
            client.sync(True)
        guests_keys = "[decryptSessionKey(k.keymaterial) for k in getMyKeys() if k.allowed]"
        self.assertIn(self.key[0], self.guest.evaluate(guests_keys))
        self.owner.run("changeAccess([r for r in getMyRights() if r.participant == guest][0], 'deny')", guest=guest)
        self.owner.sync(True)
        self.assertEqual(len(self.usable_key()), 2)

    def test_do_not_take_the_folder_itself(self):
        """Its new owner would choose the keys."""
        owner, mallory = [client.evaluate("getMyPID().urn") for client in (self.owner, self.mallory)]
        known = self.mallory.evaluate("encryptSessionKey('known to mallory', key)", key=self.owner.getPubkey())
        self.plant("AssetKey", owner=mallory, participant=owner, keysequence=2, keymaterial=known)
        key = json.loads(self.owner.evaluate("[k for k in getMyKeys() if k.asset == urn][0].toJSON(True)", urn=self.urn))
        self.service.overwrite(word="asset", id=self.owner.evaluate("getMyAssets()[1].id"), signed={"owner": mallory},
                               signature="V1-older")
        new_device = self.client()
        new_device.login("owner@example.org", "owner")
        self.service.add(maker=1, word="assetrequest", records=[key])  # it says all that a request does
        new_device.sync(True)
        self.assertEqual(new_device.evaluate("findOrAddAsset('Docs', 'dropbox', 'c1').owner"), owner)
        self.owner.sync(True)
        self.assertEqual(self.usable_key(), self.key)

    def test_are_passed_over_by_guests(self):
        """The owner could not open what a guest encrypts with such a key."""
        self.owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        self.owner.sync(False)
        guest = self.guest.evaluate("getMyPID().urn")
        known = self.mallory.evaluate("encryptSessionKey('known to mallory', key)", key=self.guest.getPubkey())
        for sequence, owner in enumerate((self.owner, self.mallory), 2):
            self.plant("AssetKey", participant=guest, keysequence=sequence, keymaterial=known,
                       owner=owner.evaluate("getMyPID().urn"))
        self.guest.sync(True)
        usable_keys = "[decryptSessionKey(k.keymaterial) for k in getMyKeys() if k.allowed and k.asset == urn]"
        self.assertEqual(self.guest.evaluate(usable_keys, urn=self.urn), self.key)


class Example(ServiceCase):
    def test_shares_a_folder(self):
        script = os.path.join(os.path.dirname(__file__), "../../../examples/share_a_folder.py")
        output = run_client(script, self.service.prefix, self.service.ca_file)
        self.assertRegex(output, "^Ben's key to the folder: .{43}=\n$")


if __name__ == "__main__":
    unittest.main()
