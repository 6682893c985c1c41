"""Processes with a daxelmeta session each, steered from a test: the module keeps one session for its whole process."""

import os
import subprocess
import sys
import tempfile
import traceback
import unittest
from multiprocessing.connection import Connection, Pipe

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "../../metadata_service"))
from service_process import ServiceProcess


class Refused(Exception):
    """A DaxelException of the client, with its seven members."""


ENVIRONMENT = {**os.environ, "LD_PRELOAD": os.environ.get("CLIENT_PRELOAD", "")}


def run_client(*command):
    """The output of a script that imports the module."""
    return subprocess.check_output([sys.executable, *command], env=ENVIRONMENT, text=True)


class Client:
    """Calls functions of the module by name: owner.login("a@b.org", "secret"). Other code runs by evaluate and run.

    Only plain values come back; records stay in their process.
    """

    def __init__(self, service=None, log_level=0):
        self.connection, remote = Pipe()
        self.output = tempfile.TemporaryFile()
        os.set_inheritable(remote.fileno(), True)
        self.process = subprocess.Popen(
            [sys.executable, __file__, str(remote.fileno())], pass_fds=[remote.fileno()], stdout=self.output,
            env=ENVIRONMENT,
        )
        remote.close()
        self.setLogLevel(log_level)
        if service:
            self.setPrefix(service.prefix)
            self.setCertFile(service.ca_file)

    def __enter__(self):
        return self

    def __exit__(self, kind, *_):
        self.connection.close()
        status = self.process.wait()
        self.output.seek(0)
        self.log = self.output.read().decode(errors="replace")
        self.output.close()
        if kind is None and status != 0:
            raise AssertionError(f"The client's process ended with status {status}")

    def __getattr__(self, name):
        return lambda *arguments: self.ask("call", name, arguments)

    def evaluate(self, expression, **variables):
        return self.ask("evaluate", expression, variables)

    def run(self, statements, **variables):
        self.ask("run", statements, variables)

    def ask(self, *request):
        self.connection.send(request)
        kind, value = self.connection.recv()
        if kind == "refused":
            error = Refused(value["message"])
            error.__dict__.update(value)
            raise error
        if kind == "failed":
            raise RuntimeError(value)
        return value


class ServiceCase(unittest.TestCase):
    """A test with a service of its own and as many clients of it as it likes."""

    def setUp(self):
        self.service = self.enterContext(ServiceProcess())

    def client(self, **options):
        return self.enterContext(Client(self.service, **options))

    def account(self, name, **options):
        """A client that has just made and synchronised the account NAME@example.org with the password NAME."""
        client = self.client(**options)
        self.assertTrue(client.createAccount(f"{name}@example.org", name, name, ""))
        client.sync(True)
        self.service.requests()
        return client

    def requests(self):
        """"GET etag/1/" and so on: what came in since the last look."""
        return [f"{request['method']} {request['path']}" for request in self.service.requests()]


def serve(connection):
    import daxelmeta

    names = dict(vars(daxelmeta))
    while True:
        try:
            kind, code, arguments = connection.recv()
        except EOFError:
            return
        try:
            if kind == "call":
                result = names[code](*arguments)
                result = result if isinstance(result, (bool, int, str, bytes)) else None
            elif kind == "evaluate":
                result = eval(code, {**names, **arguments})
            else:
                names.update(arguments)
                result = exec(code, names)
            connection.send(("result", result))
        except daxelmeta.DaxelException as error:
            members = ("category", "curlCode", "httpCode", "message", "request", "response", "url")
            connection.send(("refused", {member: getattr(error, member) for member in members}))
        except Exception:
            connection.send(("failed", traceback.format_exc()))


if __name__ == "__main__":
    serve(Connection(int(sys.argv[1])))
