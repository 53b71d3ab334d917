import { audioCommand } from '../../audio/audio-command';
import type { Command } from '../../core/command';

/** Commands on the active file's Effects Rack. They come with it. */
export const rackCommands: Command[] = [
  {
    id: 'fx.showRack',
    label: 'Show Effects Rack',
    run: ({ dock }) => dock?.openPanel('effects'),
  },
  audioCommand({
    id: 'fx.rackPower',
    label: 'Turn Effects Rack On or Off',
    checked: ({ active, effectsRack }) => active && effectsRack?.rackOf(active).power,
    run(document, app) {
      const rack = app.effectsRack!.rackOf(document);
      app.effectsRack!.setRack(document, { ...rack, power: !rack.power });
      app.setStatus(`Effects Rack ${rack.power ? 'off' : 'on'}`);
    },
  }),
  audioCommand({
    id: 'fx.rackClear',
    label: 'Clear Effects Rack',
    enabled: (document, { effectsRack }) => effectsRack?.rackOf(document).slots.some(Boolean),
    run(document, app) {
      const { power, process } = app.effectsRack!.rackOf(document);
      app.effectsRack!.setRack(document, { ...app.effectsRack!.emptyRack(), power, process });
      app.setStatus('Effects Rack cleared');
    },
  }),
  audioCommand({
    id: 'fx.rackApply',
    label: 'Apply Effects Rack',
    enabled: (document, { effectsRack }) =>
      document.length > 0 && effectsRack?.isActive(effectsRack.rackOf(document)),
    run: (document, { effectsRack }) => effectsRack?.apply(document),
  }),
];
