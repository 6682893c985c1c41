#!/usr/bin/python3.11
"""Anna shares the key of a folder with Ben: share_a_folder.py SERVICE_URL [CA_FILE]

It needs a running metadata service. The tests have one: tests/metadata_service/metadata_service.py prints its URL as
"prefix", and the file with its CA.

Both work in this one process, so their sessions take turns in datasets.
"""

import sys

import daxelmeta

if len(sys.argv) < 2:
    sys.exit(__doc__)
daxelmeta.setLogLevel(0)
daxelmeta.setPrefix(sys.argv[1])
daxelmeta.setCertFile(sys.argv[2] if len(sys.argv) > 2 else "")
anna, ben = daxelmeta.Dataset(), daxelmeta.Dataset()

# Anna protects a folder. Its name may go by mail: it opens nothing.
daxelmeta.createAccount("anna@example.org", "Anna", "Anna's password", "")
folder = daxelmeta.findOrAddAsset("Pictures", "dropbox", "/home/anna/Pictures")
daxelmeta.sync(True)
name = folder.asAKF()
anna.freeze()

# Ben asks for access.
daxelmeta.createAccount("ben@example.org", "Ben", "Ben's password", "")
daxelmeta.askForAsset(name)
daxelmeta.sync(True)
ben.freeze()

# Anna finds his request and grants it.
anna.use()
daxelmeta.sync(False)
for request in list(daxelmeta.getMyRequests()):
    if request.disposition == "notify":
        daxelmeta.respondToRequest(request, "allow")
daxelmeta.sync(False)
anna.freeze()

# Ben's next sync brings the folder's key. Then his program ends, and keeps his session.
ben.use()
daxelmeta.sync(False)
stored = {entry.name: entry.value for entry in daxelmeta.serializeAll(True)}
ben.freeze()

# Another day it goes on from there. His password opens the session, also without network.
serials = daxelmeta.SerialList()
for stored_name, value in stored.items():
    entry = daxelmeta.Serial()
    entry.name, entry.value = stored_name, value
    serials.append(entry)
daxelmeta.restoreAll(serials)
try:
    daxelmeta.login("ben@example.org", "Ben's password")
except daxelmeta.DaxelException as error:
    sys.exit(f"{error.category}: {error.message}")
ben.freeze()

# On a new laptop he asks once more, and Anna needn't answer again. It tells the laptop that he wants this folder: others
# may share one of the same cookie with him unasked.
daxelmeta.login("ben@example.org", "Ben's password")
daxelmeta.askForAsset(name)
daxelmeta.sync(True)
folder = daxelmeta.findOrAddAsset("Pictures", "dropbox", "/home/anna/Pictures")
for key in daxelmeta.getMyKeys():
    if key.allowed and key.asset == folder.urn:
        print("Ben's key to the folder:", daxelmeta.decryptSessionKey(key.keymaterial))
