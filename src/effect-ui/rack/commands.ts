import { audioCommand, isNotRecording } from '../../audio/audio-command';
import type { Command } from '../../core/command';
import { activeRackSlots, createRack, type EffectsRack, rackIsActive } from '../../effects/rack/rack';
import { applyEffectsRack } from './apply-rack';
import { getRack, setRack } from './rack-store';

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
      document.length > 0 && changesSound(getRack(document)) && isNotRecording(document, app),
    run: (_, app) => applyEffectsRack(app),
  }),
];

/** Whether the rack has active effects other than meters. */
function changesSound(rack: EffectsRack): boolean {
  return rackIsActive(rack) && activeRackSlots(rack).some(({ definition }) => !definition.measureOnly);
}
