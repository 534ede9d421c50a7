"""The heart-rate network of sense/network/heart_rate_graph.h, applied to whole series instead of one second at a time.

The firmware stores the end of each convolution's input for the next run. This equals a convolution over the whole series
that begins with zeros.
"""
import re
from pathlib import Path

import numpy as np
import torch
from torch import nn
from torch.nn import functional

SOURCE = Path(__file__).parents[2] / 'sense/network/heart_rate_weights.inc'
LOWEST_RATE, RATES = 30, 163  # beats per minute
ROWS = 32  # input rows per run, and thus per second
WARM_UP = 16  # runs before the recurrent layers begin


class Convolution(nn.Conv2d):
    """Works on blobs with the dimensions (person, channel, 1, time)."""

    def __init__(self, inputs, outputs, taps, bias=True):
        super().__init__(inputs, outputs, (1, taps), bias=bias)

    def forward(self, x):
        return super().forward(functional.pad(x, (self.kernel_size[1] - 1, 0)))


class Residual(nn.Module):
    def __init__(self, normalises=False):
        super().__init__()
        self.first = Convolution(20, 20, 3)
        self.second = Convolution(20, 20, 3, bias=not normalises)
        self.norm = nn.BatchNorm2d(20) if normalises else None

    def forward(self, x, skipped=0):
        changed = self.second(torch.relu(self.first(x)))[..., skipped:]
        if self.norm:
            changed = self.norm(changed)
        delayed = functional.pad(x, (2, 0))[..., : x.shape[-1]]
        return torch.relu(changed + delayed[..., skipped:])


def as_blob(series):
    return series.transpose(1, 2).unsqueeze(2).contiguous(memory_format=torch.channels_last)


def as_shares(blob):
    return functional.log_softmax(blob[:, :, 0].transpose(1, 2), 2)


class HeartRateNetwork(nn.Module):
    def __init__(self):
        super().__init__()
        self.light = nn.ModuleList(Convolution(channels, 20, 3) for channels in (2, 20, 20, 20))
        self.blocks = nn.ModuleList(Residual() for _ in range(7))
        self.motion = nn.ModuleList(
            Convolution(inputs, outputs, 9, bias=inputs == 3)
            for inputs, outputs in ((3, 18), (18, 16), (16, 14), (14, 12), (12, 10)))
        self.last_block = Residual(normalises=True)
        self.norm = nn.BatchNorm2d(30)
        self.recurrent = nn.ModuleList(
            nn.LSTM(inputs, outputs, batch_first=True) for inputs, outputs in ((30, 62), (62, 51), (51, 24)))
        self.narrow = Convolution(24, 16, 1, bias=False)
        self.last_norm = nn.BatchNorm2d(16)
        self.rates = Convolution(16, RATES, 1, bias=False)
        # Only for training: the steps per minute, which the layers for motion have to recognise first.
        self.steps = Convolution(10, RATES, 1)
        self.initialise()

    def initialise(self):
        """Sets weights that preserve the signals' strength from layer to layer. Otherwise, the last layers learn nothing."""
        for layer in self.modules():
            if isinstance(layer, Convolution):
                nn.init.kaiming_normal_(layer.weight)
                if layer.bias is not None:
                    nn.init.zeros_(layer.bias)
        with torch.no_grad():
            self.motion[0].weight -= self.motion[0].weight.mean(3, keepdim=True)  # movements matter, not gravity
            for block in (*self.blocks, self.last_block):
                block.second.weight *= 0.3
            for layer in self.recurrent:
                layer.bias_ih_l0[layer.hidden_size : 2 * layer.hidden_size] = 1  # remembers for longer

    def forward(self, light, motion):
        """Returns the logarithms of the probabilities of heart rates and of steps per minute, for the runs after the warm-up.

        The series have the dimensions (person, row, channel), and the results (person, run, rate). Without light, only the
        steps are returned.
        """
        y = as_blob(motion)
        for i, layer in enumerate(self.motion):
            y = torch.relu(layer(y))
            if i < 4:
                y = functional.avg_pool2d(y, (1, 4 if i == 0 else 2))
        y = y[..., WARM_UP:]

        if light is None:
            x = torch.zeros(len(y), 20, *y.shape[2:])
        else:
            x = as_blob(light)
            for layer in self.light:
                x = torch.relu(layer(x))
            x = functional.avg_pool2d(x, (1, 4))
            for i, block in enumerate(self.blocks):
                x = block(x)
                if i in (1, 3, 5):
                    x = functional.avg_pool2d(x, (1, 2))
            x = self.last_block(x, WARM_UP)

        x = self.norm(torch.cat([x, y], 1))
        steps = as_shares(self.steps(x[:, 20:]))
        if light is None:
            return steps
        x = x[:, :, 0].transpose(1, 2)
        for layer in self.recurrent:
            x = layer(x)[0]
        return as_shares(self.rates(self.last_norm(self.narrow(as_blob(x))))), steps

    def layers(self):
        """Returns the layers whose values are stored, in the order of sense/network/heart_rate_weights.h."""
        blocks = [layer for block in self.blocks for layer in (block.first, block.second)]
        return [*self.light, *blocks, self.motion[0], self.last_block.first, self.motion[1], self.motion[2],
                self.last_block.second, self.last_block.norm, self.motion[3], self.motion[4], self.norm, *self.recurrent,
                self.narrow, self.last_norm, self.rates]


def reordered(gates):
    """Swaps the last two gates of a recurrent layer: candidates are stored last. Applied twice, it changes nothing."""
    first, second, third, fourth = gates.chunk(4)
    return torch.cat([first, second, fourth, third])


def values_of(layer):
    """Returns lists of the layer's weights and of its parameters, as they are stored."""
    if isinstance(layer, nn.BatchNorm2d):
        deviation = torch.sqrt(layer.running_var + layer.eps)
        return [], [torch.stack([layer.weight, layer.bias, layer.running_mean, deviation], 1)]
    if isinstance(layer, nn.LSTM):
        weights = [reordered(layer.weight_ih_l0), reordered(layer.weight_hh_l0)]
        return weights, [reordered(layer.bias_ih_l0 + layer.bias_hh_l0)]
    return [layer.weight], [] if layer.bias is None else [layer.bias]


def set_values(layer, weights, parameters):
    """The opposite of `values_of`."""
    if isinstance(layer, nn.BatchNorm2d):
        layer.weight[:], layer.bias[:], layer.running_mean[:], deviation = parameters[0].unbind(1)
        layer.running_var[:] = deviation**2 - layer.eps
    elif isinstance(layer, nn.LSTM):
        layer.weight_ih_l0[:], layer.weight_hh_l0[:] = map(reordered, weights)
        layer.bias_ih_l0[:] = reordered(parameters[0])
        layer.bias_hh_l0.zero_()
    else:
        layer.weight[:] = weights[0]
        if parameters:
            layer.bias[:] = parameters[0]


def read_weights(network):
    """Reads the weights from the sources. They do not contain the layer that recognises steps, which starts with zeros."""
    text, numbers = SOURCE.read_text().split('kParameters[] = {')
    digits = ''.join(re.findall(r'^    "(.*)"', text, re.MULTILINE)).encode()
    digits = np.frombuffer(digits, np.uint8).astype(np.int16)
    digits -= ord('0') + (digits > ord('\\'))
    weights = torch.from_numpy((digits[::2] << 6 | digits[1::2]) << 4).view(torch.float16).float()
    parameters = torch.tensor([float(number) for number in re.findall(r'\S+(?=,)', numbers)])
    stored, used = (weights, parameters), [0, 0]

    def next_like(kind, value):
        begin = used[kind]
        used[kind] += value.numel()
        return stored[kind][begin : used[kind]].reshape(value.shape)

    with torch.no_grad():
        for layer in network.layers():
            set_values(layer, *([next_like(kind, value) for value in values] for kind, values in enumerate(values_of(layer))))
        network.steps.weight.zero_()


def write_weights(network):
    """Writes the weights into the sources, after rounding them to the 12 bits that are stored of each."""
    for weights in network.parameters():
        if weights.dim() > 1:
            weights.data = torch.from_numpy(upper_bits(weights.data.numpy()) << 4).view(torch.float16).float()
    layers = [values_of(layer) for layer in network.layers()]
    weights, parameters = (
        np.concatenate([value.detach().numpy().ravel() for layer in layers for value in layer[kind]]) for kind in (0, 1))
    bits = upper_bits(weights)
    # A digit for each 6 bits: the characters from '0' on without the backslash, which would need two characters
    digits = np.stack([bits >> 6, bits & 63], 1).ravel() + ord('0')
    digits += digits >= ord('\\')
    text = digits.astype(np.uint8).tobytes().decode()
    numbers = [f'{value:.7g}' for value in parameters]
    with open(SOURCE, 'w') as source:
        source.write('// Made by tools/make_heart_rate_weights, not by hand.\n// clang-format off\n')
        source.write('constexpr char kPackedWeights[] =\n')
        source.write('\n'.join(f'    "{text[i : i + 114]}"' for i in range(0, len(text), 114)))
        source.write(';\nconstexpr float kParameters[] = {\n')
        source.write('\n'.join(f'    {", ".join(numbers[i : i + 8])},' for i in range(0, len(numbers), 8)))
        source.write('\n};\n')


def upper_bits(values):
    """Rounds numbers to half precision, and then to the upper 12 of its 16 bits."""
    return ((values.astype(np.float16).view(np.uint16) + 8) >> 4).astype(np.int16)
