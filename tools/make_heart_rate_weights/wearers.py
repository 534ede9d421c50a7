"""Simulated wearers: the light that their wrists reflect, the wrists' acceleration, and the heart rate.

Light is measured 8 times a second, which is too slow for the harmonics of a fast pulse and of a runner's steps. They appear
at other frequencies, as in the firmware.
"""
import numpy as np
from scipy import fft, signal

FRAMES = 8  # of light, per second
ROWS = 32  # of acceleration and of the network's input, per second
AVERAGED = 6  # seconds over which the heart rate is averaged

# The light that the front end measures, in the units of the network's input, and the share of it that the pulse changes
LEVELS = 20, 150
DEPTHS = 0.001, 0.02

# The filters of sense/variants/first_generation/heart_rate/variance_arbiter.cpp
LIGHT_FILTER = np.array([
    [0.95166707, -1.903334141, 0.95166707, 1, -1.900996685, 0.905671597],
    [0.000168582, 0.000337164, 0.000168582, 1, -0.466459364, 0],
    [1, 2, 1, 1, -0.970518291, 0.266656846],
    [1, 2, 1, 1, -1.09406805, 0.427905947],
    [1, 1, 0, 1, -1.340700746, 0.749794722],
])


def filtered_light(light):
    """Converts light (person, frame, channel) to the network's input, with rows instead of frames."""
    return signal.sosfilt(LIGHT_FILTER, np.repeat(light, ROWS // FRAMES, 1), axis=1).astype(np.float32)


def make_people(random, count, seconds, hardness=1):
    """Returns light (person, frame, channel), acceleration (person, row, axis), heart rates and steps (person, second).

    Both rates are per minute. The heart rate is 0 while nobody wears the watch, and there are 0 steps while a person neither
    walks nor runs. `hardness` is the strength of everything that hides the pulse: 0 for nothing, 1 for as much as in reality.
    """
    return Wearers(random, count, seconds, hardness).make()


def at_frames(rows):
    return rows[..., ROWS // FRAMES - 1 :: ROWS // FRAMES]


def at_seconds(rows):
    return rows[:, ROWS - 1 :: ROWS].astype(np.float32)


def over_a_second(rows):
    """Returns the average of the last second."""
    return signal.lfilter(np.full(ROWS, 1 / ROWS, np.float32), 1, rows - rows[:, :1]) + rows[:, :1]


def strength_of(waves):
    return np.sqrt(np.mean(waves**2, -1, keepdims=True)) + 1e-6


class Wearers:
    """A group of random people. Arrays have the dimensions (person, row) or (person, channel, row)."""

    def __init__(self, random, count, seconds, hardness):
        self.random, self.hardness = random, hardness
        self.count, self.seconds, self.rows = count, seconds, seconds * ROWS
        self.time = np.arange(self.rows) / ROWS

    # Random values for each person. Without a shape, they can be combined with arrays (person, row).
    def uniform(self, low, high, *shape):
        return self.random.uniform(low, high, (self.count, *(shape or (1,)))).astype(np.float32)

    def log_uniform(self, low, high, *shape):
        return np.exp(self.uniform(np.log(low), np.log(high), *shape))

    def normal(self, *shape):
        return self.random.standard_normal((self.count, *(shape or (1,))), np.float32)

    def happens(self, probability):
        return self.uniform(0, 1) < probability

    def wander(self, seconds, *channels):
        """Returns smooth random curves with the standard deviation 1 that turn about every `seconds`."""
        place = self.time / seconds + self.random.uniform()
        index = place.astype(int)
        share = (1 - np.cos(np.pi * (place - index))).astype(np.float32) / 2
        knots = self.normal(*channels, index[-1] + 2)
        left, right = knots[..., index], knots[..., index + 1]
        return (left + (right - left) * share) / np.sqrt((1 - share) ** 2 + share**2)

    def in_parts(self, values):
        """Converts values (person, part) to (person, row)."""
        return np.take_along_axis(values, self.part, 1)

    def make(self):
        # Each person does up to three things, one after the other.
        parts = 3
        begins = np.sort(self.uniform(-0.5, 1, parts - 1), 1) * self.seconds
        self.part = sum((self.time > begins[:, i : i + 1]).astype(int) for i in range(parts - 1))
        activity = self.uniform(0, 1, parts)
        self.is_busy = (activity > 0.15) & (activity < 0.35)
        self.moves = activity > 0.35
        self.runs = activity > 0.7
        exercises = self.moves & (activity < 0.45)  # repeats a movement of the arm, without steps
        self.steps = np.where(self.runs, self.uniform(2.1, 3.3, parts), self.uniform(1.2, 2.3, parts))  # per second
        self.steps = np.where(exercises, self.uniform(0.8, 4.5, parts), self.steps)  # two for each repetition

        # Some people take the watch off for a while. Its light then shows no pulse.
        since_off = self.time - self.uniform(-0.5, 1) * self.seconds
        self.is_worn = (since_off < 0) | (since_off > self.log_uniform(10, 200)) | ~self.happens(0.2)

        rate = self.heart_rate()
        motion, hidden_motion = self.motion()
        light = self.light(rate, motion, hidden_motion)
        sums = np.cumsum(np.pad(rate, ((0, 0), (AVERAGED * ROWS, 0)), 'edge'), 1, np.float64)
        average = (sums[:, AVERAGED * ROWS :] - sums[:, : -AVERAGED * ROWS]) / (AVERAGED * ROWS)
        steps = self.in_parts(np.where(self.moves & ~exercises, 60 * self.steps, 0))
        average = np.where(self.is_worn, average, 0)
        return light.transpose(0, 2, 1), motion.transpose(0, 2, 1), at_seconds(average), at_seconds(steps)

    def heart_rate(self):
        shape = self.steps.shape[1]
        usual = np.where(self.moves, self.uniform(65, 140, shape), self.uniform(38, 115, shape))
        usual = np.where(self.runs, self.uniform(95, 195, shape), usual)
        wanted = np.where(self.happens(0.65), usual, self.uniform(30, 192, shape))
        wanted = np.where(self.happens(0.04), 60 * self.steps + self.normal(), wanted)  # a beat with each step

        # The rate approaches the one that the body needs, within seconds to minutes. A few hearts change it at once.
        share = 1 - np.exp(-1 / np.where(self.happens(0.04), 0.3, self.log_uniform(8, 60)))
        wanted_now = self.in_parts(wanted)[:, ::ROWS]
        rate = wanted_now[:, :1] + self.uniform(0, 1) * (wanted[:, 1:2] - wanted_now[:, :1])
        rates = []
        for second in range(self.seconds):
            rate = rate + (wanted_now[:, second : second + 1] - rate) * share
            rates.append(rate)
        rate = over_a_second(np.repeat(np.concatenate(rates, 1), ROWS, 1)) + self.uniform(0, 2.5) * self.wander(12)

        # At rest, it changes with the breath.
        self.breath = np.cumsum(self.log_uniform(0.12, 0.7) * np.exp(0.15 * self.wander(8)), 1) / ROWS * 2 * np.pi
        calm = np.clip(1.3 - rate / 120, 0.05, 1)
        rate += calm * (self.uniform(0, 6) * np.sin(self.breath) + self.uniform(0, 4) * self.wander(1.2))
        return np.clip(rate, 30, 192.4)

    def motion(self):
        """Returns the acceleration in g, and two further movements that only shake the light sensor."""
        harmonics, shape = 8, self.steps.shape[1]  # of a stride, which consists of two steps
        strength = np.where(self.runs, self.log_uniform(0.3, 4, shape), self.log_uniform(0.05, 1.5, shape))
        strength = over_a_second(self.in_parts(np.where(self.moves, strength, 0)))
        unsteadiness = self.log_uniform(0.0003, 0.02) * self.wander(5) + self.log_uniform(0.0003, 0.01) * self.wander(1)
        strides = over_a_second(self.in_parts(self.steps / 2)) * (1 + unsteadiness)
        stride = np.exp(2j * np.pi * np.cumsum(strides, 1, np.float64) / ROWS).astype(np.complex64)

        sizes = self.uniform(0.05, 0.85, 1, 1) ** np.arange(harmonics) * self.log_uniform(0.15, 1, 5, harmonics)
        sizes[:, :, 0::2] *= self.log_uniform(0.02, 2, 1, 1)  # the left step differs little from the right one
        sizes[:, :, 0] *= self.log_uniform(0.2, 5)  # the swing of the arm
        factors = sizes * np.exp(2j * np.pi * self.uniform(0, 1, 5, harmonics))
        swing = np.zeros((self.count, 5, self.rows), np.float32)
        wave = strength * stride
        for i in range(harmonics):
            swing += (factors[:, :, i : i + 1] * wave[:, None]).real
            wave = wave * stride
        swing *= 1 + self.uniform(0, 0.2, 1, 1) * self.wander(1.5)[:, None]

        # Gestures turn the arm, so that gravity moves between the axes. Fidgeting is faster.
        bursts = over_a_second(self.in_parts(np.where(self.is_busy, 1, 0.05))) * np.clip(self.wander(3), 0, None)
        bursts = bursts[:, None]
        turn = self.normal(3, 1) + 0.2 * self.wander(20, 3) + self.uniform(0, 0.4, 1, 1) * self.wander(2, 3) * bursts
        gravity = turn / np.linalg.norm(turn, axis=1, keepdims=True)
        fidgeting = self.log_uniform(0.01, 0.4, 1, 1) * bursts * (self.wander(0.25, 3) + 0.5 * self.wander(0.09, 3))
        motion = gravity + fidgeting + swing[:, :3] + 0.003 * self.normal(3, self.rows)
        return motion.astype(np.float32), swing[:, 3:]

    def light(self, rate, motion, hidden_motion):
        is_worn = at_frames(self.is_worn)[:, None]
        disturbance = self.hardness * (self.artefacts(motion, hidden_motion) + self.disturbances())
        wave = self.pulse(rate) * is_worn + disturbance
        depth = self.log_uniform(*DEPTHS, 1, 1) * self.log_uniform(0.5, 2, 2, 1)
        depth = np.where(self.happens(0.5)[..., None], -depth, depth)  # some front ends report darkness instead of light
        level = self.log_uniform(*LEVELS, 1, 1) * self.log_uniform(0.6, 1.6, 2, 1)
        level = level * np.where(is_worn, 1, self.log_uniform(0.0001, 1, 1, 1))
        frames = wave.shape[2]
        gain_changes = (self.uniform(0, 1, 1, frames) < 0.0005) * self.normal(1, frames)
        return (level * np.exp(0.1 * np.cumsum(gain_changes, 2)) * (1 + np.tanh(depth * wave))).astype(np.float32)

    def pulse(self, rate):
        """Returns waves with random shapes. They differ a little between the channels."""
        harmonics = 5
        phase = np.cumsum(rate, 1, np.float64) / 60 / ROWS + self.uniform(0, 1)
        beat = np.exp(2j * np.pi * at_frames(phase)).astype(np.complex64)
        angles = self.uniform(-np.pi, np.pi) * np.arange(harmonics) + 0.5 * self.normal(harmonics)
        sizes = self.uniform(0.1, 0.6) ** np.arange(harmonics) * self.log_uniform(0.6, 1.6, harmonics)
        sizes[:, 0] = 1
        pulse = np.zeros((self.count, 2, beat.shape[1]), np.float32)
        wave = beat
        for i in range(harmonics):
            factor = sizes[:, i : i + 1] * np.exp(1j * (angles[:, i : i + 1] + 0.15 * i * self.normal(2)))
            pulse += (factor[..., None] * wave[:, None]).real
            wave = wave * beat
        return pulse * np.exp(0.25 * at_frames(self.wander(10)) + 0.1 * at_frames(self.wander(1.5)))[:, None]

    def artefacts(self, motion, hidden_motion):
        """Movements reach the light through random linear filters. People at rest move a little, too.

        The skin often follows only slow movements. The artefact of regular steps is then as pure and steady as a pulse.
        """
        motion = signal.lfilter([1, -1], [1, -0.99], motion - motion[:, :, :1])  # without gravity
        taps = 24
        kernels = self.normal(2, 3, taps) * np.exp(-np.arange(taps) / self.log_uniform(0.7, 12, 1, 1, 1))
        length = fft.next_fast_len(self.rows + taps, real=True)
        spectrum = np.einsum('paf,pcaf->pcf', fft.rfft(motion, length), fft.rfft(kernels, length))
        spectrum /= 1 + 1j * fft.rfftfreq(length, 1 / ROWS).astype(np.float32) / self.log_uniform(0.3, 30, 1, 1)
        seen = at_frames(fft.irfft(spectrum, length)[..., : self.rows])
        hidden = at_frames(hidden_motion)
        artefacts = seen / strength_of(seen) + self.log_uniform(0.02, 1, 2, 1) * hidden / strength_of(hidden)
        moved = np.sqrt(np.mean(motion**2, (1, 2)))[:, None, None]  # in g
        strength = self.log_uniform(0.2, 9, 1, 1) * self.log_uniform(0.6, 1.6, 2, 1) * np.minimum(moved / 0.15, 1)
        return strength * np.exp(self.uniform(0, 0.4, 1, 1) * at_frames(self.wander(6, 2))) * artefacts

    def disturbances(self):
        """The breath, slow changes of the skin, and noise."""
        frames = self.rows * FRAMES // ROWS
        breathing = self.log_uniform(0.03, 1, 1, 1) * at_frames(np.sin(self.breath + self.uniform(0, 6)))[:, None]
        drift = self.log_uniform(0.03, 2, 1, 1) * at_frames(self.wander(4, 2))
        return breathing + drift + self.log_uniform(0.003, 0.5, 1, 1) * self.normal(2, frames)
