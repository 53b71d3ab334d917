import type { App } from '../core/app';
import { insertOptions } from '../session/insert-options';
import { meterZones } from './tracks/meter-zones';

/** Copies settings to the modules that insert clips and draw meters. */
export function syncSettings(app: App): void {
  const readOptions = () => {
    const { prefs } = app;
    meterZones.caution = Math.min(0, prefs.get('meterCaution'));
    meterZones.warning = Math.max(meterZones.caution, prefs.get('meterWarning'));
    insertOptions.randomColor = prefs.get('randomTrackColor');
    insertOptions.avoidOverlap = prefs.get('avoidOverlap');
    insertOptions.sameTrack = prefs.get('insertMultiple') === 'same';
  };
  readOptions();
  app.on('prefs', readOptions);
}
