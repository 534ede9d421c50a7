"""Recordings of real people, as a replacement for simulated ones.

A recording is a text file NAME.txt with 32 lines per second. Each contains six numbers: the light of both channels as in the
firmware, divided by 20000; the acceleration of the three axes in g; and the heart rate in beats per minute. Only every fourth
line's light is used, and every 32nd line's heart rate, which should be the average of the last six seconds.
"""
import numpy as np

from wearers import FRAMES, ROWS


class Recordings:
    def __init__(self, folder):
        """Every fifth recording is not used for training."""
        self.all = [np.loadtxt(path, dtype=np.float32) for path in sorted(folder.glob('*.txt'))]
        seconds = min(106, *(len(recording) // ROWS for recording in self.all))
        self.unseen = self.pieces([(recording, 0) for recording in self.all[::5]], seconds)
        self.known = [recording for i, recording in enumerate(self.all) if i % 5]

    def make(self, random, count, seconds, hardness):
        chosen = [self.known[random.integers(len(self.known))] for _ in range(count)]
        return self.pieces([(one, random.integers(len(one) // ROWS - seconds + 1)) for one in chosen], seconds)

    def pieces(self, begins, seconds):
        rows = np.stack([recording[begin * ROWS :][: seconds * ROWS] for recording, begin in begins])
        step = ROWS // FRAMES
        rates = rows[:, ROWS - 1 :: ROWS, 5]
        return rows[:, step - 1 :: step, :2], rows[..., 2:5], rates, np.zeros_like(rates)  # steps are unknown
