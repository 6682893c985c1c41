"""The host's store, kept by incremental saves, always holds exactly the session."""

import json
import unittest

from client_process import Refused, ServiceCase

CHANGES = "[(s.name, s.value) for s in serializeAll(True)]"
RESTORE = """
serials = SerialList()
for name, value in store.items():
    serial = Serial()
    serial.name, serial.value = name, value
    serials.append(serial)
restoreAll(serials)
"""


class Store(dict):
    """What a host keeps between runs."""

    def save(self, client):
        self.take(client.evaluate(CHANGES))

    def take(self, entries):
        for name, value in entries:
            if value:
                self[name] = value
            else:
                del self[name]

    def restore(self, client):
        client.run(RESTORE, store=dict(self))


class Persistence(ServiceCase):
    def assertHoldsTheSession(self, store, client):
        session = dict(client.evaluate("[(s.name, s.value) for s in serializeAll(False)]"))
        self.assertEqual({name: json.loads(value) for name, value in store.items()},
                         {name: json.loads(value) for name, value in session.items()})

    def test_holds_the_session_over_restarts(self):
        store = Store()
        owner = self.account("owner")
        owner.findOrAddAsset("Docs", "dropbox", "c1")
        owner.findOrAddAsset("Old", "dropbox", "c2")
        owner.sync(True)
        store.save(owner)
        self.assertHoldsTheSession(store, owner)
        self.assertEqual(owner.evaluate("len(serializeAll(True))"), 0)

        # Elsewhere an asset goes, while this client is offline and makes another one.
        elsewhere = self.client()
        elsewhere.login("owner@example.org", "owner")
        elsewhere.sync(True)
        elsewhere.run("[a.delete() for a in getMyAssets() if a.name == 'Old']")
        self.requests()
        second = self.client()
        store.restore(second)
        self.assertFalse(second.loggedIn())
        second.setPrefix("https://localhost:1/")
        self.assertTrue(second.login("owner@example.org", "owner"))
        self.assertTrue(second.verifyMyText("text", second.signText("text")))
        second.findOrAddAsset("Made offline", "dropbox", "c3")
        with self.assertRaises(Refused):
            second.sync(False)
        second.setPrefix(self.service.prefix)
        store.save(second)
        self.assertHoldsTheSession(store, second)

        third = self.client()
        store.restore(third)
        self.requests()
        third.login("owner@example.org", "owner")
        self.assertEqual([request[:12] for request in self.requests()], ["GET sproxy/o", "GET /sids/1/"])
        third.sync(False)
        self.assertIn("POST asset/", self.requests())
        third.changePassword("owner", "new")
        store.save(third)
        self.assertHoldsTheSession(store, third)
        self.assertEqual(third.evaluate("[a.name for a in getMyAssets()]"), ["Me-to-me", "Docs", "Made offline"])

    def test_holds_each_session_where_accounts_take_turns(self):
        """A secret identity of a former password must not stay behind: that password would open the session again."""
        client = self.client()
        stores = {"anna": Store(), "ben": Store()}

        def save(name):
            entries = client.evaluate(CHANGES)
            stores[name].take([(key, value) for key, value in entries if value or key in stores[name]])

        client.run("parked = {}")
        for name in stores:
            client.createAccount(f"{name}@example.org", name, name, "")
            save(name)
            client.run("parked[name] = Dataset(); parked[name].freeze()", name=name)
        for former, password, isParkedAgain in [("anna", "new", True), ("new", "newer", False), ("newer", "last", False)]:
            client.run("parked['anna'].use()")
            client.changePassword(former, password)
            if isParkedAgain:
                client.run("parked['anna'].freeze()")
            for name in ("anna", "ben"):
                client.run("parked[name].use()", name=name)
                save(name)
                self.assertHoldsTheSession(stores[name], client)

    def test_makes_up_for_a_failed_save(self):
        store = Store()
        owner = self.account("owner")
        owner.findOrAddAsset("Docs", "dropbox", "c1")
        store.save(owner)
        owner.run("getMyAssets()[0].name = 'renamed'; getMyAssets()[0].changed(); del getMyAssets()[1]")
        Store(store).save(owner)
        owner.changesWereNotSaved()
        store.save(owner)
        self.assertHoldsTheSession(store, owner)

    def test_keeps_changes_of_a_session_that_was_logged_out(self):
        """It can't sign them, so the next one does."""
        store = Store()
        owner = self.account("owner")
        owner.findOrAddAsset("Docs", "dropbox", "c1")
        owner.sync(False)
        store.save(owner)
        owner.run("getMyPID().localDirty = True; getMyAssets()[0].changed(); del getMyAssets()[1]")
        with self.assertRaises(Refused):
            owner.login("owner@example.org", "wrong")
        store.save(owner)
        self.assertHoldsTheSession(store, owner)
        second = self.client()
        store.restore(second)
        second.login("owner@example.org", "owner")
        self.requests()
        second.sync(False)
        self.assertIn("PUT asset/1/", self.requests())
        store.save(second)
        self.assertHoldsTheSession(store, second)

    def test_may_lose_any_record(self):
        """A host that is killed while it writes leaves one of them empty."""
        owner = self.account("owner")
        owner.run("getMyDevice().urn = 'laptop'; getMyDevice().changed()")
        owner.sync(False)
        whole = Store()
        whole.save(owner)
        usable_keys = "sorted(decryptSessionKey(k.keymaterial) for k in getMyKeys() if k.allowed)"
        for lost in list(whole):
            with self.subTest(lost):
                client = self.client()
                Store({**whole, lost: ""}).restore(client)
                client.login("owner@example.org", "owner")
                client.findOrAddAsset("Docs", "dropbox", lost)
                client.sync(False)
                self.assertIn("POST asset/", self.requests())
                owner.sync(False)
                self.assertEqual(client.evaluate(usable_keys), owner.evaluate(usable_keys))
                whole.save(owner)

    def test_may_end_at_any_entry(self):
        """The host was killed there. All was uploaded: a new password, a new key, and who is not to have that."""
        store = Store()
        owner, guest = self.account("owner"), self.account("guest")
        for name in ("Docs", "Old"):
            owner.findOrAddAsset(name, "dropbox", name)
        owner.sync(False)
        guest.askForAsset(owner.evaluate("getMyAssets()[1].asAKF()"))
        guest.sync(False)
        owner.sync(False)
        owner.run("respondToRequest(getMyRequests()[0], 'allow')")
        owner.sync(False)
        store.save(owner)

        owner.run("changeAccess(getMyRights()[0], 'deny'); getMyAssets()[2].delete()")
        owner.changePassword("owner", "new")
        owner.sync(True)
        entries = owner.evaluate(CHANGES)
        usable_keys = "sorted(decryptSessionKey(k.keymaterial) for k in getMyKeys() if k.allowed)"
        self.assertIn("", [value for name, value in entries])
        for count in range(len(entries) + 1):
            with self.subTest(count=count):
                partial = Store(store)
                partial.take(entries[:count])
                client = self.client()
                partial.restore(client)
                self.requests()
                client.login("owner@example.org", "new")
                client.sync(False)
                self.assertEqual(client.evaluate(usable_keys), owner.evaluate(usable_keys))
                self.assertEqual([request for request in self.requests() if "POST asset" in request], [])

    def test_passes_over_what_is_no_record(self):
        store = Store()
        store.save(self.account("owner"))
        known = dict(store)
        [pid] = [name for name in store if name.startswith("pid-")]
        store["pid"] = store.pop(pid)
        store.update({"asset-gone": "", "assetkey-broken": "{", "Asset-x": "{}"})
        client = self.client()
        store.restore(client)
        self.assertEqual(client.evaluate("(len(getMyAssets()), len(getMyKeys()))"), (1, 1))
        client.login("owner@example.org", "owner")
        store.save(client)
        del store["Asset-x"]  # no name of ours
        self.assertEqual(store.keys(), known.keys())


if __name__ == "__main__":
    unittest.main()
