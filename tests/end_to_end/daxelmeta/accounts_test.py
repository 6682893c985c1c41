"""Accounts stay reachable: over password changes that break off, and when one process serves several of them."""

import itertools
import json
import threading
import unittest

from client_process import Client, Refused, ServiceCase

EMAIL = "owner@example.org"
SESSION = "[(s.name, s.value) for s in serializeAll(False)]"


class Accounts(ServiceCase):
    def test_open_for_their_password_alone(self):
        self.account("owner")
        client = self.client()
        for email, password, message in [
            ("nobody@example.org", "owner", "Unknown email"),
            (EMAIL, "Owner", "Invalid password"),
        ]:
            with self.assertRaises(Refused) as refused:
                client.login(email, password)
            self.assertEqual(refused.exception.message, message)
            self.assertFalse(client.loggedIn())
        self.requests()
        self.assertTrue(client.login(EMAIL, "owner"))
        requests = self.requests()
        self.assertTrue(requests[1].startswith("GET /sids/1/V2-"))
        self.assertEqual(
            [requests[0], *requests[2:]],
            ["GET sproxy/owner%40example.org/", "GET challenge", "POST challenge", "GET pid/1/", "GET user/1/"],
        )

    def test_are_made_once_for_each_address(self):
        self.account("owner")
        client = self.client()
        with self.assertRaises(Refused) as refused:
            client.createAccount(EMAIL, "Somebody else", "secret", "")
        self.assertEqual((refused.exception.category, refused.exception.httpCode), ("HTTP Error", 409))
        self.assertFalse(client.loggedIn())
        with self.assertRaises(Refused):
            client.sync(False)
        self.assertEqual(self.requests(), ["POST pid/", "GET challenge", "POST challenge"], "it might be this client's")

    def test_know_their_devices(self):
        owner = self.account("owner")
        owner.run("device = getMyDevice(); device.urn, device.name = 'laptop-1', 'Laptop'; device.changed()")
        owner.findOrAddAsset("Docs", "dropbox", "c1")
        owner.sync(False)
        self.assertEqual(self.requests(), ["POST device/", "POST asset/", "POST assetkey/", "GET etag/1/"])
        self.service.expire_tokens()
        owner.sync(True)
        requests = self.service.requests()
        self.assertIn("device/1/", [request["path"] for request in requests])
        [log_in] = [request["body"] for request in requests if request["method"] == "POST"]
        self.assertEqual(json.loads(log_in)["deviceId"], "laptop-1")

    def test_know_a_device_that_was_described_before_the_first_log_in(self):
        """And one that another account of the process had signed."""
        self.account("owner")
        self.account("second")
        client = self.client()
        client.run("device = getMyDevice(); device.urn = device.name = 'laptop-1'; device.changed()")
        client.login(EMAIL, "owner")
        client.serializeAll(True)
        client.login("second@example.org", "second")
        log_ins = [json.loads(request["body"]) for request in self.service.requests() if request["method"] == "POST"]
        self.assertEqual([log_in.get("deviceId") for log_in in log_ins], ["laptop-1", "laptop-1"])
        client.sync(False)
        self.assertIn("POST device/", self.requests())

    def test_tell_other_devices_of_a_new_password(self):
        owner, other = self.account("owner"), self.client()
        other.login(EMAIL, "owner")
        other.sync(True)
        self.requests()
        owner.changePassword("owner", "new")
        requests = self.requests()
        self.assertEqual(requests[:4],
                         ["GET etag/1/", "GET sproxy/owner%40example.org/", "GET user/1/", "PUT user/1/"])
        self.assertEqual(requests[4], requests[6].replace("GET", "PUT"), "the new one takes the place of the old one")
        other.sync(False)
        self.assertEqual(self.requests(), ["GET etag/1/", "GET user/1/", "GET pid/1/"])
        self.assertTrue(other.postSyncDidPasswordChange())
        self.assertFalse(other.loggedIn())
        with self.assertRaises(Refused):
            other.login(EMAIL, "owner")
        self.assertTrue(other.login(EMAIL, "new"))

    def test_survive_a_password_change_that_breaks_off(self):
        """At each of its requests, before and after it took effect; the session goes on in another process.

        That one knows nothing of the change if the first was killed.
        """
        for place, took_effect, killed in itertools.product(range(6), (False, True), (False, True)):
            with self.subTest(place=place, took_effect=took_effect, killed=killed):
                email = f"{place}{took_effect}{killed}@example.org"
                with Client(self.service) as client:
                    client.createAccount(email, "Owner", "old", "")
                    client.sync(True)
                    saved = client.evaluate(SESSION)
                    self.service.prepare_answer(status=500, body="{}", skip=place, carry_out=took_effect)
                    try:
                        client.changePassword("old", "new")
                    except Refused:
                        pass
                    if not killed:
                        saved = client.evaluate(SESSION)
                self.service.forget_prepared_answers()
                with Client(self.service) as client:
                    client.run(
                        "serials = SerialList()\n"
                        "for name, value in saved:\n"
                        "    serial = Serial(); serial.name, serial.value = name, value; serials.append(serial)\n"
                        "restoreAll(serials)",
                        saved=saved,
                    )
                    self.assertTrue(opens(client, email))
                    client.sync(False)
                with Client(self.service) as client:
                    self.assertTrue(opens(client, email))

    def test_take_one_of_two_passwords_at_the_same_time(self):
        devices, password = [self.account("owner"), self.client()], "owner"
        for step in range(6):
            for device in devices:
                device.login(EMAIL, password)
                device.sync(False)
            attempts, taken = [f"{step} on the first", f"{step} on the second"], []

            def change(device, attempt, password=password):
                try:
                    device.changePassword(password, attempt)
                    taken.append(attempt)
                except Refused as refused:
                    self.assertEqual(refused.category, "Password Error")

            threads = [threading.Thread(target=change, args=arguments) for arguments in zip(devices, attempts)]
            for thread in threads:
                thread.start()
            for thread in threads:
                thread.join()
            self.assertEqual(len(taken), 1)
            [password] = taken
            self.assertTrue(self.client().login(EMAIL, password))

    def test_share_nothing_in_one_process(self):
        first, second = self.account("first"), self.account("second")
        second.findOrAddAsset("Secrets", "dropbox", "c2")
        second.sync(True)
        first.findOrAddAsset("Unsent", "dropbox", "c1")
        first.run("device = getMyDevice(); device.name = device.urn = 'here'; device.changed()")
        first.sync(False)
        first.findOrAddAsset("Never sent", "dropbox", "c3")
        self.service.prepare_answer(status=500, body="{}", path="user/")
        with self.assertRaises(Refused):
            first.changePassword("first", "new")  # leaves a sproxy that waits for its upload
        self.requests()

        first.login("second@example.org", "second")
        first.sync(True)
        self.assertEqual([request for request in self.requests() if not request.startswith("GET")],
                         ["POST challenge", "POST device/"])
        self.assertEqual(first.evaluate("[a.name for a in getMyAssets()]"), ["Me-to-me", "Secrets"])
        self.assertEqual(self.client().login("second@example.org", "second"), True)

    def test_change_places_in_datasets(self):
        first = self.account("first")
        self.account("second")
        first.run("parked = Dataset(); parked.freeze()")
        self.assertEqual((first.loggedIn(), first.getPubkey(), first.evaluate("len(getMyAssets())")), (False, "", 0))
        first.login("second@example.org", "second")
        first.run("other = Dataset(); other.freeze(); parked.use()")
        self.assertEqual(first.evaluate("getMyPID().name"), "first")
        first.findOrAddAsset("Docs", "dropbox", "c1")
        first.sync(True)
        first.run("other.use()")
        self.assertEqual(first.evaluate("getMyPID().name"), "second")
        first.run("parked.use()")
        self.assertEqual(first.evaluate("[a.name for a in getMyAssets()]"), ["Me-to-me", "Docs"])
        first.run("Dataset().use()")
        self.assertEqual((first.loggedIn(), first.evaluate("len(getMyAssets())")), (False, 0))


def opens(client, email):
    for password in ("new", "old"):
        try:
            return client.login(email, password)
        except Refused:
            pass
    return False


if __name__ == "__main__":
    unittest.main()
