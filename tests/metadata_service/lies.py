"""Answers of a service that is broken, or wants keys for somebody who isn't to have them."""

import copy
import random


class Liar:
    """Tells the truth but for a share of its answers. What it makes of those depends on the seed alone."""

    def __init__(self, seed, share):
        self.random, self.share = random.Random(seed), share
        self.answers = {}  # by request
        self.last = {}
        self.records = [{"id": 1}]

    def answer(self, request, truth):
        earlier, last = self.answers.setdefault(request, []), self.last
        records = [record for record in (truth if isinstance(truth, list) else [truth]) if "record" in record]
        answer = truth
        if self.random.random() < self.share:
            lie = self.random.randrange(5)
            if lie == 0 and earlier:
                answer = self.random.choice(earlier)
            elif lie == 1:
                answer = last
            elif lie == 2:
                answer = self.random.choice([{}, [], {"id": 1}, [{}]])
            elif records:
                answer = copy.deepcopy(truth)
                told = self.random.choice(answer) if isinstance(answer, list) else answer
                if lie == 3 and isinstance(answer, list):
                    told = copy.deepcopy(told)
                    told["id"] = 1000 + self.random.randrange(9)
                    answer.append(told)
                self.mix_up(told)
        earlier.append(copy.deepcopy(truth))
        self.last = earlier[-1]
        self.records += copy.deepcopy(records)
        return answer

    def mix_up(self, record):
        """Puts something of another record in, where one has it."""
        part = self.random.choice([record, record.get("record") or record])
        name = self.random.choice(sorted(part))
        others = [other.get("record", {}).get(name, other.get(name)) for other in self.records]
        part[name] = self.random.choice([other for other in others if other is not None] or [part[name]])
        if name == "access":
            part[name] = "allow"
