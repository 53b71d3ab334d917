import type { App } from '../../core/app';
import { channelsText } from '../../panels/audio-facts';
import { buildPropertySection } from '../../panels/property-sections';
import type { SessionDocument } from '../../session/document';
import { automationModes, type Track, type TrackParameter } from '../../session/records';
import { namedColors } from '../color-menu';
import { formatVolumeDb } from '../level-text';
import { reachableBuses } from '../tracks/track-menu';
import { choiceRow, textRow } from './controls';

const headings = { audio: 'Track', bus: 'Bus Track', master: 'Master Track' };

/** The properties of the selected track, which may be the master. */
export function trackSection(app: App, session: SessionDocument): HTMLElement | null {
  const track = session.trackSelection;
  if (!track) return null;
  const { id, type, name, color, channels, mode } = track;
  const isMaster = type === 'master';
  const change = (label: string, patch: Partial<Track>) => session.changeTrack(label, id, patch);
  const value = (param: TrackParameter) => session.controls.value(track, param);
  return buildPropertySection(headings[type], [
    textRow(app, 'Name', name, (text) => {
      if (text.trim()) change('Rename Track', { name: text.trim() });
    }),
    choiceRow('Color', namedColors, color, (chosen) => change('Track Color', { color: chosen })),
    ['Channels', channelsText(channels)],
    ['Volume', formatVolumeDb(value('volume'))],
    ...(isMaster ? [] : [['Pan', String(Math.round(value('pan')))] as const]),
    choiceRow(
      'Output',
      [
        ['master', isMaster ? 'Default Output' : 'Mix'],
        ...(isMaster ? [] : reachableBuses(session.state, track)),
      ],
      track.output ?? 'master',
      (output) => app.commands.run('mt.setTrackOutput', { id, output }),
      { disabled: isMaster },
    ),
    choiceRow(
      'Automation',
      automationModes.map((entry) => [entry.id, entry.label] as const),
      mode,
      (chosen) => change('Automation Mode', { mode: chosen }),
    ),
    ['Effects', effectsText(track)],
  ]);
}

function effectsText({ fx, fxPower }: Track): string {
  const count = fx.filter((slot) => slot !== null).length;
  return count === 0 ? 'None' : `${count}${fxPower ? '' : ' (bypassed)'}`;
}
