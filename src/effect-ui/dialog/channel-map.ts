import { buildButton } from '../../core/ui/button';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { registerIcons } from '../../core/ui/icons';
import { identityRoute } from '../../effects/channel-route';
import type { ChannelRoute } from '../../engine/mix/chain';
import './channel-map.css';

registerIcons({
  'channel-map': `
    <path d="M3 6h4C13 6 11 18 17 18h4M3 18h4C13 18 11 6 17 6h4"/>
    <g fill="currentColor" stroke="none"><circle cx="3" cy="6" r="1"/><circle cx="3" cy="18" r="1"/></g>`,
});

const sides = ['Left', 'Right'] as const;
const labels = ['L', 'R'] as const;

/** The controls for the channel routing of an effect in a stereo file. */
export function createChannelMap(route: ChannelRoute, onChange: (route: ChannelRoute) => void): HTMLElement {
  let current = route;
  const change = (next: ChannelRoute) => {
    current = next;
    onChange(next);
  };
  const row = (end: 'in' | 'out', heading: string, source: string, noneLabel: string, name: string) => {
    const options = [
      ...labels.map((label, value) => ({ value, label: `${source} ${label}` })),
      { value: -1, label: noneLabel },
    ];
    const selects = sides.map((side, index) =>
      createSelect({
        value: current[end][index],
        options,
        label: name.replace('{side}', side.toLowerCase()),
        onChange: (value) => change({ ...current, [end]: current[end].with(index, Number(value)) }),
      }),
    );
    const cells = selects.map((select, index) =>
      buildElement('label', buildElement('span.unit', { 'aria-hidden': 'true' }, sides[index]), select),
    );
    const show = () => {
      for (const [index, select] of selects.entries()) select.value = String(current[end][index]);
    };
    return { show, cells: [buildElement('span', heading), ...cells] };
  };
  const inputs = row('in', 'Effect inputs:', 'File', 'Silence', 'Effect {side} input');
  const outputs = row('out', 'File channels get:', 'Effect', 'Unprocessed', 'File {side} channel output');
  const reset = buildButton('Reset', () => {
    change(structuredClone(identityRoute));
    inputs.show();
    outputs.show();
  });
  return buildElement('div.channel-map', inputs.cells, outputs.cells, reset);
}
