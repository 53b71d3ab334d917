import type { App } from '../../../core/app';
import { pluralize } from '../../../core/pluralize';
import { buildButton } from '../../../core/ui/button';
import { buildElement } from '../../../core/ui/element';
import { buildSelect } from '../../../core/ui/form';
import type { AudioEngine } from '../../../engine/engine';
import type { CustomControl } from '../rows';

const deviceChannels = 8;
const fileChannels = ['1 [L]', '2 [R]'];
const sides = [' (Left)', ' (Right)'];

const texts = {
  input: {
    key: 'inputMap',
    channel: 'Input',
    help: 'Applies the next time the input opens (recording or metering). Choose the same device channel for both to record a mono microphone on both sides.',
  },
  output: {
    key: 'outputMap',
    channel: 'Output',
    help: 'Applies at once. More than two outputs are only available when the browser reports a multichannel device.',
  },
} as const;

/** Shows a select element for each file channel, which assigns a device channel to it. */
export function renderChannelMap({ prefs, engine }: App, direction: 'input' | 'output'): CustomControl {
  const { key, channel, help } = texts[direction];
  const choices: [number, string][] = [[-1, '(None)']];
  for (let i = 0; i < deviceChannels; i++) choices.push([i, `${channel} ${i + 1}${sides[i] ?? ''}`]);
  const map = () => fileChannels.map((_, i) => prefs.get(key)[i] ?? i);
  const selects = fileChannels.map((name, i) => {
    const select = buildSelect(choices);
    select.setAttribute('aria-label', `Device ${direction} for file channel ${name}`);
    select.addEventListener('change', () => prefs.set(key, map().with(i, Number(select.value))));
    return select;
  });
  const el = buildElement(
    'div.device-channels',
    buildElement('p.help', describeDevice(engine, direction)),
    buildElement(
      'table',
      buildElement('tr', buildElement('th', 'File Channels'), buildElement('th', 'Device Channels')),
      fileChannels.map((name, i) =>
        buildElement('tr', buildElement('td', name), buildElement('td', selects[i])),
      ),
    ),
    buildElement(
      'div.field',
      buildButton('Swap Left and Right', () => prefs.set(key, map().reverse())),
      buildButton('Default', () => prefs.reset([key])),
    ),
    buildElement('p.help', help),
  );
  const refresh = () => {
    map().forEach((device, i) => {
      selects[i].value = String(device);
    });
  };
  return { el, refresh };
}

function describeDevice(engine: AudioEngine, direction: 'input' | 'output'): string {
  const count = direction === 'input' ? engine.input?.channels : engine.outputChannels;
  if (direction === 'input') {
    const open = count ? ` (${pluralize(count, 'channel')} open)` : '';
    return `Device: the input chosen in Audio Hardware${open}`;
  }
  if (count) return `Device: ${pluralize(count, 'output channel')} available`;
  return 'Device: the output chosen in Audio Hardware (channels are counted once playback starts)';
}
