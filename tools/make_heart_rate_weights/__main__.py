"""Trains the heart-rate network of the sensing images and writes its weights to sense/network/heart_rate_weights.inc.

  apt-get install python3-torch python3-scipy libopenblas0
  python3 tools/make_heart_rate_weights

The network learns from simulated people (wearers.py). With --recordings, it learns from recordings of real people instead
(recordings.py). Every five minutes, the tool writes the weights and prints the results for people that the network has not
seen, so the training can be stopped at any time.

To improve the present weights, for example after a change of wearers.py, continue their training:

  python3 tools/make_heart_rate_weights --continue --minutes 20

Each training results in other weights: it ends after a given time, and its processes do not wait for each other. Commit them
only if they are better, also in the image: tests/sense/heart_rate_test.cpp shows how to simulate a wearer.
"""
import argparse
import copy
import math
import os
import time
from pathlib import Path
from typing import NamedTuple

os.environ['OPENBLAS_NUM_THREADS'] = '1'  # there is a process for each processor

import numpy as np
import torch

from network import LOWEST_RATE, RATES, ROWS, WARM_UP, HeartRateNetwork, read_weights, write_weights
from recordings import Recordings
from wearers import filtered_light, make_people

GROUP = 16  # people per step
DEVIATION = 1.5  # of the wanted distribution around the heart rate, in beats per minute
ACCEPTED = 0.06  # the firmware ignores estimates with a lower probability
WRONG = 10  # an estimate with a larger error is called wrong; in beats per minute
PENALTY = 50  # see penalties()
REPORT_PERIOD = 300  # in seconds


class Stage(NamedTuple):
    share: float  # of the training time
    seconds: int  # that each person is watched
    speed: float  # learning rate at the beginning
    hardness: tuple  # see make_people; it rises to the second value during the first third of the stage
    has_light: bool = True  # without light, the network only learns to recognise steps
    normalises: bool = False  # whether the statistics for normalisation are still measured


# The network has to recognise steps and an undisturbed pulse before it can learn to distinguish them.
STAGES = [
    Stage(0.1, 56, 4e-3, (1, 1), has_light=False, normalises=True),
    Stage(0.12, 40, 3e-3, (0, 0), normalises=True),
    Stage(0.18, 56, 2e-3, (0.15, 1)),
    Stage(0.6, 96, 1.5e-3, (1, 1)),
]


def examples(people):
    light, motion, rates, steps = people
    return [torch.from_numpy(x) for x in (filtered_light(light), motion, rates[:, WARM_UP:], steps[:, WARM_UP:])]


def distances(rates):
    return torch.arange(RATES) + LOWEST_RATE - rates[..., None]


def losses(shares, rates):
    """Without a heart rate, all rates should be equally likely, so that the firmware does not accept any."""
    wanted = torch.softmax(-((distances(rates) / DEVIATION) ** 2) / 2, 2)
    wanted = torch.where(rates[..., None] > 0, wanted, torch.tensor(1 / RATES))
    return -(wanted * shares).sum(2)


def penalties(shares, rates):
    """Returns additional losses for wrong rates with high probabilities.

    Without them, only half of the rates with the probability ACCEPTED were right. With them, the network distributes more of
    the probability among all rates when it is unsure, and 80 % of these rates were right.
    """
    is_wrong = distances(rates).abs() > WRONG
    return PENALTY * (shares.exp() ** 2 * is_wrong).sum(2)


def loss_of(network, people, has_light):
    light, motion, rates, steps = examples(people)
    if not has_light:
        return (losses(network(None, motion), steps) * (steps > 0)).mean()
    rate_shares, step_shares = network(light, motion)
    rate_losses = losses(rate_shares, rates) + penalties(rate_shares, rates)
    return rate_losses.mean() + 0.3 * (losses(step_shares, steps) * (steps > 0)).mean()


def print_results(network, unseen):
    light, motion, rates, steps = unseen
    network = copy.deepcopy(network).eval()
    with torch.no_grad():
        confidence, best = network(light, motion)[0].exp().max(2)
    error = (best + LOWEST_RATE - rates).abs()
    is_worn = rates > 0
    is_still = motion.unflatten(1, (-1, ROWS)).std(2).norm(dim=2)[:, WARM_UP:] < 0.05  # in g
    for name, chosen in (('at rest', (steps == 0) & is_still), ('moving', (steps == 0) & ~is_still),
                         ('walking', (steps > 0) & (steps < 130)), ('running', steps >= 130)):
        chosen = chosen & is_worn
        accepted = chosen & (confidence >= ACCEPTED)
        if accepted.any():
            is_wrong = (error[accepted] > WRONG).float()
            print(f'  {name}: mean error {error[chosen].mean():.1f}/min; the firmware accepts '
                  f'{accepted.sum() / chosen.sum():.0%} of the estimates, and {is_wrong.mean():.1%} of these are wrong',
                  flush=True)
    if not is_worn.all():
        print(f'  not worn: the firmware accepts {(confidence[~is_worn] >= ACCEPTED).float().mean():.0%} of the estimates',
              flush=True)


def train(number, network, stage, end, make, unseen):
    """Changes the network together with other processes, without waiting for them."""
    network.train(stage.normalises)
    optimiser = torch.optim.Adam(network.parameters(), betas=(0.9, 0.99))
    begin = printed = time.time()
    random = np.random.default_rng([number, int(begin)])
    while (now := time.time()) < end:
        done = (now - begin) / (end - begin)
        for group in optimiser.param_groups:
            group['lr'] = stage.speed * min(1, 0.05 + 20 * done) * (0.01 + 0.99 * math.cos(math.pi / 2 * done) ** 2)
        begin_hardness, end_hardness = stage.hardness
        hardness = begin_hardness + (end_hardness - begin_hardness) * min(1, 3 * done)
        loss = loss_of(network, make(random, GROUP, stage.seconds, hardness), stage.has_light)
        optimiser.zero_grad()
        loss.backward()
        torch.nn.utils.clip_grad_norm_(network.parameters(), 1)
        optimiser.step()
        if not number and now > printed + REPORT_PERIOD:
            printed = now
            print(f'{stage}, {done:.0%}: loss {loss:.2f}')
            print_results(network, unseen)
            write_weights(copy.deepcopy(network))


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--minutes', type=float, default=40, help='duration of the training')
    parser.add_argument('--processes', type=int, default=4)
    parser.add_argument('--recordings', type=Path, help='a folder with recordings of real people')
    parser.add_argument('--continue', dest='continues', action='store_true', help='begins with the weights in the sources')
    parser.add_argument('--speed', type=float, default=4e-4, help='learning rate at the beginning of a continued training')
    options = parser.parse_args()

    torch.set_num_threads(1)
    torch.set_flush_denormal(True)
    torch.manual_seed(1)
    network = HeartRateNetwork()
    stages = STAGES
    if options.continues:
        read_weights(network)
        stages = [STAGES[-1]._replace(share=1, speed=options.speed)]
    network.share_memory()
    if options.recordings:
        people = Recordings(options.recordings)
        make, unseen = people.make, examples(people.unseen)
    else:
        make, unseen = make_people, examples(make_people(np.random.default_rng(1), 64, 106))
    for stage in stages:
        end = time.time() + 60 * options.minutes * stage.share
        arguments = (network, stage, end, make, unseen)
        torch.multiprocessing.start_processes(train, arguments, options.processes, start_method='fork')
    write_weights(network)
    print('The network as it was written:')
    print_results(network, unseen)


if __name__ == '__main__':
    main()
