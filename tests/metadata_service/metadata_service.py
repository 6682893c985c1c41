#!/usr/bin/python3
"""The metadata and key service for tests: ./metadata_service.py [--certificate KIND] [--plain]

Prints one line of JSON with the client's settings, "prefix" and "ca_file", and the address "control" from which
tests steer it (see Control). Ends when its standard input closes.
"""

import argparse
import copy
import json
import os
import ssl
import subprocess
import sys
import tempfile
import threading
import traceback
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

from lies import Liar
from replica import Replica
from store import Store
from wire_format import Refusal

PREFIX = "/mds/api/v1.0/"


class Server(ThreadingHTTPServer):
    def __init__(self, handler, certificate=None):
        super().__init__(("127.0.0.1", 0), handler)
        self.tls = None
        if certificate:
            self.tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            self.tls.load_cert_chain(certificate)
        self.address = f"http{'s' if certificate else ''}://localhost:{self.server_port}"
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def finish_request(self, request, client_address):
        if self.tls:
            # Not while accepting: a client that refuses the certificate would hold up the others.
            try:
                request = self.tls.wrap_socket(request, server_side=True)
            except OSError:
                return
        with request:
            super().finish_request(request, client_address)


class Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    wbufsize = -1  # head and body in one packet

    def log_message(self, *_):
        pass

    def read_body(self):
        return self.rfile.read(int(self.headers.get("Content-Length", 0)))

    def answer(self, status, body):
        self.send_response(status)
        self.send_header("Content-Type", "application/json")
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)


class Service(Handler):
    def exchange(self):
        body = self.read_body()
        authorization = self.headers.get("Authorization", "")
        with self.control.lock:
            self.control.expire_tokens_in_time()
            prepared = self.control.take_prepared_answer(self.path)
            if prepared and not prepared["carry_out"]:
                status, answer = 0, b""
            else:
                status, answer = self.carry_out(authorization.removeprefix("V2 "), body)
            if prepared:
                status, answer = prepared["status"], prepared["body"].encode()
            self.control.log.append({
                "method": self.command, "path": self.path.removeprefix(PREFIX), "token": bool(authorization),
                "status": status, "body": body.decode(), "connection": self.client_address[1],
            })
        if status:
            self.answer(status, answer)
        else:
            self.close_connection = True

    do_GET = do_POST = do_PUT = do_DELETE = exchange

    def carry_out(self, token, body):
        try:
            if body and self.headers.get("Content-Type") != "application/json":
                raise Refusal(400, "The body is not announced as JSON")
            status, value = self.control.handle(self.command, self.path, token, body)
        except Refusal as refusal:
            status, value = refusal.status, refusal.answer
        except Exception as error:
            traceback.print_exc()
            status, value = 400, {"Message": repr(error), "reason": "Unreadable"}
        if self.control.liar and status in (200, 201):
            value = self.control.liar.answer((self.command, self.path), value)
        return status, json.dumps(value, ensure_ascii=False).encode()


class Control:
    """What tests may do to the service: POST control/NAME with the arguments as a JSON object."""

    def __init__(self, store):
        self.store, self.log, self.prepared = store, [], []
        self.expire_after = None
        self.liar = self.replica = None
        self.lock = threading.Lock()

    def handle(self, method, address, token, body):
        if not self.replica:
            return self.store.handle(method, address, token, body)
        if method == "GET":
            return self.replica.state().handle(method, address, token, body)
        try:
            return self.store.handle(method, address, token, body)
        finally:
            self.replica.follow()

    def requests(self):
        """The requests since the last call."""
        taken, self.log = self.log, []
        return taken

    def expire_tokens(self, skip=0):
        """Ends all tokens before the next request, or after skipping some."""
        self.expire_after = skip

    def expire_tokens_in_time(self):
        if self.expire_after == 0:
            self.store.tokens.clear()
        self.expire_after = self.expire_after - 1 if self.expire_after else None

    def demand_token_for_sids(self):
        self.store.sid_writes_need_token = True

    def adopt(self, manner, given_up=False):
        """Does what some services do. Their manners:

        "unreadable records"    each list has one that somebody has made badly
        "no answered requests"  a request goes as soon as a right answers it
        "etags without id"
        """
        (self.store.manners.discard if given_up else self.store.manners.add)(manner)

    def prepare_answer(self, status, body="", path=None, skip=0, carry_out=False, to_all=False):
        """Decides the answer to the next request, or to the next whose path contains the given text.

        Skips as many as told. Status 0 closes the connection. With carry_out the request takes effect all the same.
        All that follow get the same answer if told so, and take no effect: as if the client had died.
        """
        self.prepared.append({"status": status, "body": body, "path": path, "skip": skip, "carry_out": carry_out,
                              "to_all": to_all})

    def take_prepared_answer(self, path):
        for place, prepared in enumerate(self.prepared):
            if prepared["path"] is None or prepared["path"] in path:
                if prepared["skip"] == 0:
                    self.prepared[place : place + 1] = [{**prepared, "carry_out": False}] if prepared["to_all"] else []
                    return prepared
                prepared["skip"] -= 1
        return None

    def forget_prepared_answers(self):
        self.prepared.clear()

    def lie(self, seed, share):
        """Answers a share of the requests with something else, until that is 0."""
        self.liar = Liar(seed, share) if share else None

    def lag(self, milliseconds):
        """Lets reads answer the state of that while ago. Writes know the latest one."""
        self.replica = Replica(self.store, milliseconds / 1000) if milliseconds else None

    def overwrite(self, word, id, signed={}, **members):
        """Changes what the service answers for a record, without a check."""
        body = self.store.records[word][id].body
        body.update(members, **({"record": {**body["record"], **signed}} if signed else {}))

    def keep_backup(self):
        self.backup = copy.deepcopy(self.store)

    def set_back(self):
        self.backup.tokens, self.backup.challenges = self.store.tokens, self.store.challenges
        self.store = self.backup

    def lose_secret_identity(self, account=1):
        del self.store.records["sid"][account]

    def mishandle_sids(self, keep=False, misfile=False, damage=0, show_damage=False):
        """Secret identities that are replaced stay under their keys, or the new one gets the key of the old one.

        Of as many as told the private key is cut short, and the answer may show that.
        """
        self.store.sid_faults = {"keep": keep, "misfile": misfile, "damage": damage, "show_damage": show_damage}

    def take_second_identities(self, fate):
        """A secret identity that is filed as the first, where there is one, may "replace" it or "join" it."""
        self.store.second_identities = fate

    def add(self, maker, word, records):
        """Stores records as they stand; their makers and the onlookers notice nothing."""
        return [self.store.add(maker, word, record).body["id"] for record in records]


class ControlHandler(Handler):
    def do_POST(self):
        arguments = json.loads(self.read_body() or b"{}")
        with self.control.lock:
            result = getattr(self.control, self.path.strip("/"))(**arguments)
        self.answer(200, json.dumps(result).encode())


def make_certificates(folder):
    """A CA, another one that nobody trusts, and a certificate file with its key for each kind of service."""

    def openssl_req(name, *arguments):
        file = os.path.join(folder, name + ".pem")
        subprocess.run(
            ["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-noenc", "-days", "2"]
            + ["-keyout", file, "-out", file + ".crt", *arguments],
            check=True, capture_output=True,
        )
        with open(file, "ab") as joined, open(file + ".crt", "rb") as certificate:
            joined.write(certificate.read())
        return file

    def signed_by(ca, name, host):
        return openssl_req(name, "-subj", f"/CN={host}", "-addext", f"subjectAltName=DNS:{host}",
                           "-CA", ca, "-CAkey", ca)

    ca = openssl_req("ca", "-subj", "/CN=Test CA")
    other_ca = openssl_req("other_ca", "-subj", "/CN=Another CA")
    return ca + ".crt", {
        "trusted": signed_by(ca, "trusted", "localhost"),
        "foreign-ca": signed_by(other_ca, "foreign_ca", "localhost"),
        "foreign-host": signed_by(ca, "foreign_host", "elsewhere.example"),
    }


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("--certificate", choices=["trusted", "foreign-ca", "foreign-host"], default="trusted")
    parser.add_argument("--plain", action="store_true", help="http without certificate")
    options = parser.parse_args()

    with tempfile.TemporaryDirectory() as folder:
        ca_file, certificates = make_certificates(folder)
        server = Server(Service, None if options.plain else certificates[options.certificate])
        Service.control = ControlHandler.control = Control(Store(PREFIX, server.address, "/sids/"))
        control = Server(ControlHandler)
        settings = {"prefix": server.address + PREFIX, "ca_file": ca_file, "control": control.address}
        print(json.dumps(settings), flush=True)
        sys.stdin.read()


if __name__ == "__main__":
    main()
