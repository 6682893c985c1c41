"""Starts the service for a test and steers it."""

import json
import os
import subprocess
import urllib.request


class ServiceProcess:
    """with ServiceProcess() as service: … service.prefix, service.ca_file, service.requests() and all of Control."""

    def __init__(self, *options):
        script = os.path.join(os.path.dirname(__file__), "metadata_service.py")
        self.process = subprocess.Popen(
            ["/usr/bin/python3", script, *options], stdin=subprocess.PIPE, stdout=subprocess.PIPE
        )
        settings = json.loads(self.process.stdout.readline())
        self.prefix, self.ca_file, self.control = settings["prefix"], settings["ca_file"], settings["control"]

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.stdin.close()
        self.process.wait()
        self.process.stdout.close()

    def __getattr__(self, name):
        def call(**arguments):
            body = json.dumps(arguments).encode()
            with urllib.request.urlopen(f"{self.control}/{name}", body) as answer:
                return json.load(answer)

        return call
