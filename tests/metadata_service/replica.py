"""A copy of the store that lags behind, as caches and replicas do."""

import pickle
import time


class Replica:
    def __init__(self, store, seconds):
        self.store, self.seconds = store, seconds
        self.states = [(0, pickle.dumps(store))]  # each with the moment since when it holds

    def follow(self):
        """After each request that may have changed the store."""
        self.states.append((time.monotonic(), pickle.dumps(self.store)))

    def state(self):
        """The store as reads see it. Who has logged in is known at once."""
        seen = time.monotonic() - self.seconds
        while len(self.states) > 1 and self.states[1][0] <= seen:
            del self.states[0]
        state = pickle.loads(self.states[0][1])
        state.tokens, state.challenges = self.store.tokens, self.store.challenges
        return state
