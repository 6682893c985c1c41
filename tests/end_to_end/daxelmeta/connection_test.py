"""Trouble between client and service: what the caller does not notice, what it is told, and what comes of it."""

import socket
import threading
import unittest

from client_process import Client, Refused, ServiceCase, ServiceProcess, run_client

SESSION = """{
    word: sorted((record.geturn(), record.revision) for record in records)
    for word, records in [("asset", getMyAssets()), ("key", getMyKeys()), ("right", getMyRights()),
                          ("request", getMyRequests()), ("identity", getMyXPIDs())]
}"""


class Interruptions(ServiceCase):
    def setUp(self):
        super().setUp()
        self.owner = self.account("owner")
        self.password = "owner"

    def work(self, number):
        """Creates, changes, uploads and reads again, all in one go."""
        self.owner.findOrAddAsset(f"Docs {number}", "dropbox", f"c{number}")
        self.owner.run("getMyAssets()[0].changed()")
        self.owner.changePassword(self.password, f"password {number}")
        self.password = f"password {number}"
        self.owner.sync(True)

    def assertWorkIsWhole(self):
        fresh = self.enterContext(Client(self.service))
        fresh.login("owner@example.org", self.password)
        fresh.sync(True)
        self.assertEqual(fresh.evaluate(SESSION), self.owner.evaluate(SESSION))

    def places(self):
        self.work(0)
        return range(len(self.requests()))

    def test_go_unnoticed_when_a_token_has_expired(self):
        self.service.demand_token_for_sids()
        for place in self.places():
            self.service.expire_tokens(skip=place)
            self.work(place + 1)
        self.assertWorkIsWhole()

    def test_go_unnoticed_when_a_kept_connection_was_closed(self):
        for place in self.places():
            for took_effect in (False, True):
                self.service.prepare_answer(status=0, skip=place, carry_out=took_effect)
                self.work(f"{place} {took_effect}")
        self.assertWorkIsWhole()

    def test_leave_nothing_behind_after_the_next_sync(self):
        """A sync that is to upload and to refresh, failing at each of its requests in turn."""
        guest = self.account("guest")
        for place in range(12):
            for took_effect in (False, True):
                name = f"{place} {took_effect}"
                self.owner.findOrAddAsset(name, "dropbox", name)
                guest.findOrAddAsset(name, "dropbox", name)
                guest.sync(True)
                self.owner.askForAsset(guest.evaluate("getMyAssets()[-1].asAKF()"))
                self.owner.sync(False)
                guest.sync(False)
                guest.run("respondToRequest(getMyRequests()[-1], 'allow')")
                guest.sync(False)
                self.owner.findOrAddAsset("more " + name, "dropbox", "more " + name)

                self.service.prepare_answer(status=500, body="{}", skip=place, carry_out=took_effect)
                try:
                    self.owner.sync(False)
                except Refused:
                    pass
                self.service.forget_prepared_answers()
                self.owner.sync(False)
        self.assertWorkIsWhole()
        self.assertEqual(
            self.owner.evaluate("len([r for r in getMyRights() if r.access == 'allow'])"), 24, "granted elsewhere"
        )


class Answers(ServiceCase):
    def test_that_are_no_success_say_what_they_are(self):
        owner = self.account("owner")
        upgrade = '{"reason": "Upgrade", "Message": "Too old", "url": "https://example.org/new"}'
        for status, body, category, message, url in [
            (500, '{"Message": "Broken"}', "HTTP Error", "HTTP Error: Broken", ""),
            (403, upgrade, "Forced Upgrade", "Forced Upgrade: Too old", "https://example.org/new"),
            (200, "", "Server Protocol Violation",
             "Server Protocol Violation: HTTP Response is completely blank", ""),
            (200, "<html>", "Server Protocol Violation", "Server Protocol Violation: HTTP Response is malformed", ""),
            (200, '{"Message": "No list"}', "HTTP Error", "No list", ""),
        ]:
            with self.subTest(message):
                self.service.prepare_answer(status=status, body=body, path="asset")
                with self.assertRaises(Refused) as refused:
                    owner.sync(True)
                error = refused.exception
                self.assertEqual((error.category, error.message, error.url), (category, message, url))
                self.assertEqual(owner.evaluate("len(getMyAssets())"), 1)


    def test_that_never_end_are_cut_off(self):
        def answer(server):
            connection, _ = server.accept()
            with connection:
                connection.recv(10000)
                connection.sendall(b"HTTP/1.1 200 OK\r\n\r\n[")
                try:
                    while True:
                        connection.sendall(b" " * 1000000)
                except OSError:
                    pass

        client = self.client()
        with socket.create_server(("127.0.0.1", 0)) as server:
            thread = threading.Thread(target=answer, args=[server])
            thread.start()
            client.setPrefix(f"http://127.0.0.1:{server.getsockname()[1]}/")
            with self.assertRaises(Refused) as refused:
                client.evaluate("DCSR().get('')")
            thread.join()
        self.assertEqual(refused.exception.message, "Communication Error: The answer is too large")


class SilentService(ServiceCase):
    """It takes a request and never answers."""

    def test_holds_up_neither_other_threads_nor_the_user(self):
        owner = self.account("owner")
        with socket.create_server(("127.0.0.1", 0)) as silent:
            owner.setPrefix(f"http://127.0.0.1:{silent.getsockname()[1]}/")
            owner.findOrAddAsset("Docs", "dropbox", "c1")
            owner.run("""
import os, signal, threading, time

def other_thread():
    time.sleep(0.3)
    seen.append([asset.name for asset in getMyAssets()])
    getMyAssets()[-1].name = "Papers"
    getMyAssets()[-1].changed()
    os.kill(os.getpid(), signal.SIGINT)

for function in (lambda: sync(True), lambda: login("owner@example.org", "another"), expireToken):
    seen = []
    thread = threading.Thread(target=other_thread)
    thread.start()
    try:
        function()
        seen.append("no interrupt")
    except KeyboardInterrupt:
        pass
    thread.join()
    assert len(seen) == 1, seen
""")
        owner.setPrefix(self.service.prefix)
        owner.login("owner@example.org", "owner")
        owner.sync(False)
        self.assertEqual(owner.evaluate("[a.name for a in Asset.queryAll()]"), ["Me-to-me", "Papers"])

    def test_is_given_up_within_minutes_when_requests_no_longer_reach_it(self):
        """As after a change of networks. Left to itself, the system repeats them for a quarter of an hour."""
        owner = self.account("owner")
        owner.run("""
import os, socket

limits = []
for file in os.listdir("/proc/self/fd"):
    try:
        connection = socket.fromfd(int(file), socket.AF_INET, socket.SOCK_STREAM)
        limits.append(connection.getsockopt(socket.IPPROTO_TCP, socket.TCP_USER_TIMEOUT))
    except OSError:
        pass  # something else
""")
        self.assertEqual(owner.evaluate("limits"), [120000])

    def test_keeps_no_process_from_ending(self):
        """One thread waits for an answer, another one for that thread, and the session is to be saved at the very end."""
        with socket.create_server(("127.0.0.1", 0)) as silent:
            output = run_client("-c", """
import sys, threading, time
from daxelmeta import *

class Saver:
    def __del__(self, sleep=time.sleep, save=serializeAll, refused=DaxelException):
        sleep(0.3)
        try:
            save(True)
        except refused as error:
            print(error.message)

saver = Saver()
setLogLevel(0)
setPrefix(sys.argv[1])
for i in range(2):
    threading.Thread(target=DCSR().get, args=[""], daemon=True).start()
time.sleep(0.3)
""", f"http://127.0.0.1:{silent.getsockname()[1]}/")
        self.assertEqual(output, "Unable to use the session after the end of the interpreter.\n")

    def test_keeps_no_process_from_ending_without_its_interpreter(self):
        """Hosts may leave that as it is. Its threads must not go on while the libraries are cleared up."""
        script = """
import ctypes, sys, threading, time
from daxelmeta import *

def ask():
    while True:
        try:
            DCSR().get("")
        except BaseException:
            pass

setLogLevel(0)
setPrefix(sys.argv[1])
threading.Thread(target=ask, daemon=True).start()
time.sleep(0.3)
ctypes.CDLL(None).exit(0)
"""
        with socket.create_server(("127.0.0.1", 0)) as silent:
            for _ in range(3):
                run_client("-c", script, f"http://127.0.0.1:{silent.getsockname()[1]}/")

    def test_keeps_no_process_from_ending_its_interpreter_last(self):
        """As hosts do that leave this to a global object. The interpreter waits for its threads."""
        with socket.create_server(("127.0.0.1", 0)) as silent:
            run_client("-c", """
import ctypes, sys, threading, time
process = ctypes.PyDLL(None)
process.__cxa_atexit(process.Py_FinalizeEx, None, None)
from daxelmeta import *

setLogLevel(0)
setPrefix(sys.argv[1])
threading.Thread(target=DCSR().get, args=[""]).start()
time.sleep(0.3)
process.exit(0)
""", f"http://127.0.0.1:{silent.getsockname()[1]}/")

    def test_makes_other_threads_wait_for_the_session_alone(self):
        owner = self.account("owner")
        owner.run("""
import threading
failures = []

def work(number):
    try:
        for i in range(5):
            findOrAddAsset(f"{number} {i}", "dropbox", f"{number} {i}")
            sync(i == 4)
    except BaseException as error:
        failures.append(error)

threads = [threading.Thread(target=work, args=[number]) for number in range(4)]
for thread in threads:
    thread.start()
for thread in threads:
    thread.join()
assert not failures, failures
""")
        self.assertEqual(owner.evaluate("len(Asset.queryAll())"), 21)


class ForkedHost(unittest.TestCase):
    def test_has_a_connection_for_each_process(self):
        """Two children ask at the same time as their parent, which goes on after they have ended."""
        script = """
import os, sys
from daxelmeta import *

def ask(path, expected):
    for i in range(20):
        answer = DCSR().get(path)
        assert expected in answer, answer

setLogLevel(0)
setPrefix(sys.argv[1])
setCertFile(sys.argv[2])
createAccount("owner@example.org", "Owner", "secret", "")
for child in "12":
    if os.fork() == 0:
        ask("sproxy/owner%40example.org/?" + child, '"email"')
        sys.exit()
ask("etag/1/", '"etag"')
for child in "12":
    assert os.wait()[1] == 0
ask("etag/1/", '"etag"')
"""
        for options in ([], ["--plain"]):
            with self.subTest(options), ServiceProcess(*options) as service:
                run_client("-c", script, service.prefix, service.ca_file)
                connections = {}
                for request in service.requests():
                    connections.setdefault(request["path"], set()).add(request["connection"])
                own = connections["etag/1/"]
                self.assertEqual(len(own), 1)
                self.assertEqual(own, connections["pid/"])
                children = [connections["sproxy/owner%40example.org/?" + child] for child in "12"]
                self.assertEqual(len(set.union(own, *children)), 3)


    def test_has_children_that_wait_for_none_of_its_threads(self):
        with ServiceProcess("--plain") as service, socket.create_server(("127.0.0.1", 0)) as silent:
            run_client("-c", """
import os, sys, threading, time
from daxelmeta import *

setLogLevel(0)
setPrefix(sys.argv[1])
threading.Thread(target=DCSR().get, args=[""], daemon=True).start()
time.sleep(0.3)
child = os.fork()
if child == 0:
    setPrefix(sys.argv[2])
    DCSR().get("challenge")
    sys.exit()
assert os.waitpid(child, 0)[1] == 0
""", f"http://127.0.0.1:{silent.getsockname()[1]}/", service.prefix)


class EndOfTheProcess(ServiceCase):
    def test_may_come_during_a_request(self):
        """It takes the crypto library away from threads that go on."""
        script = """
import sys, threading, time
from daxelmeta import *

def ask():
    while True:
        try:
            DCSR().get("challenge")
        except DaxelException:
            pass

setLogLevel(0)
setPrefix(sys.argv[1])
threading.Thread(target=ask, daemon=True).start()
time.sleep(float(sys.argv[2]))
"""
        for step in range(15):
            run_client("-c", script, self.service.prefix, str(step / 100))


class Certificates(unittest.TestCase):
    def test_have_to_be_the_services(self):
        for kind in ("foreign-ca", "foreign-host"):
            with self.subTest(kind), ServiceProcess("--certificate", kind) as service, Client(service) as client:
                with self.assertRaises(Refused) as refused:
                    client.login("owner@example.org", "secret")
                self.assertEqual(refused.exception.category, "Communication Error")
                self.assertNotEqual(refused.exception.curlCode, 0)
                self.assertEqual(service.requests(), [])

    def test_are_asked_for_wherever_the_service_sends_the_client(self):
        with ServiceProcess() as service, ServiceProcess("--plain") as eavesdropper, Client(service) as owner:
            owner.createAccount("owner@example.org", "Owner", "secret", "")
            for url in (eavesdropper.prefix + "sids", "file:///etc"):
                service.overwrite(word="sproxy", id="owner@example.org", url=url)
                with self.assertRaises(Refused) as refused:
                    owner.changePassword("secret", "new")
                self.assertEqual(refused.exception.category, "Communication Error")
                with Client(service) as client, self.assertRaises(Refused):
                    client.login("owner@example.org", "secret")
            self.assertEqual(eavesdropper.requests(), [])


if __name__ == "__main__":
    unittest.main()
