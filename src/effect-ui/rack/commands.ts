import { audioCommand, isNotRecording } from '../../audio/audio-command';
import type { Command } from '../../core/command';
import { createRack } from '../../effects/rack/rack';
import { applyEffectsRack } from './apply-rack';
import { getRack, playsThroughRack, setRack } from './rack-store';

export const rackCommands: Command[] = [
  {
    id: 'fx.showRack',
    label: 'Show Effects Rack',
    run: ({ dock }) => dock?.openPanel('effects'),
  },
  audioCommand({
    id: 'fx.rackPower',
    label: 'Turn Effects Rack On or Off',
    afterEdits: false,
    checked: (document) => getRack(document).power,
    run(document, app) {
      const rack = getRack(document);
      setRack(app, document, { ...rack, power: !rack.power });
      app.setStatus(`Effects Rack ${rack.power ? 'off' : 'on'}`);
    },
  }),
  audioCommand({
    id: 'fx.rackClear',
    label: 'Clear Effects Rack',
    enabled: (document) => getRack(document).slots.some(Boolean),
    run(document, app) {
      const { power, process } = getRack(document);
      setRack(app, document, { ...createRack(), power, process });
      app.setStatus('Effects Rack cleared');
    },
  }),
  audioCommand({
    id: 'fx.rackApply',
    label: 'Apply Effects Rack',
    enabled: (document, app) =>
      document.length > 0 && playsThroughRack(document) && isNotRecording(document, app),
    run: (_, app) => applyEffectsRack(app),
  }),
];
