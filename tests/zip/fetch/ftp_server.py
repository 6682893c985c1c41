"""An FTP server over a folder, for anna with the password "word": ftp_server.py FOLDER. Prints its port, then each
command that it gets, and ends with its standard input."""

import logging
import sys
import threading

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import FTPHandler
from pyftpdlib.servers import FTPServer


class Handler(FTPHandler):
    def pre_process_command(self, line, cmd, arg):
        print(line, flush=True)
        super().pre_process_command(line, cmd, arg)


logging.basicConfig(level=logging.ERROR)
Handler.auth_failed_timeout = 0
Handler.authorizer = DummyAuthorizer()
Handler.authorizer.add_user("anna", "word", sys.argv[1], perm="elradfmwMT")
server = FTPServer(("127.0.0.1", 0), Handler)
print(server.address[1], flush=True)
threading.Thread(target=server.serve_forever, daemon=True).start()
sys.stdin.read()
