import type { Command } from '../../core/command';
import { announce } from '../../core/ui/toast';
import { stretchedClips, stretchModes, stretchSettings } from '../../session/stretch/settings';
import { hasSelectedClips, sessionCommand } from './session-command';

const loadStretcher = async () => (await import('../../session-work/renders/stretcher')).clipStretcher;

export const stretchCommands: Command[] = [
  {
    id: 'clip.globalStretch',
    label: 'Enable Global Clip Stretching',
    checked: ({ prefs }) => prefs.get('clipStretching'),
    run({ prefs }) {
      prefs.toggle('clipStretching');
      announce(
        prefs.get('clipStretching')
          ? 'Clip stretching on: drag a clip’s top corner with the Move tool'
          : 'Clip stretching off',
      );
    },
  },
  switchAll('clip.realtimeAll', 'Realtime All Stretched Clips', 'rendered', 'realtime'),
  switchAll('clip.renderAll', 'Render All Stretched Clips', 'realtime', 'rendered'),
  ...stretchModes.map(({ id: mode, label }) =>
    sessionCommand({
      id: `clip.stretchMode${mode[0].toUpperCase()}${mode.slice(1)}`,
      label,
      enabled: hasSelectedClips,
      checked: ({ clipSelection: [clip] }) => clip !== undefined && stretchSettings(clip).mode === mode,
      async run(session, app) {
        const clips = session.selectedClips;
        const clipStretcher = await loadStretcher();
        return clipStretcher(app, session).apply(`Stretch Mode ${label}`, clips, { mode });
      },
    }),
  ),
  sessionCommand({
    id: 'clip.stretch',
    label: 'Stretch Properties...',
    once: true,
    enabled: hasSelectedClips,
    async run(session, app) {
      const clips = session.clipSelection;
      return (await import('../dialogs/stretch')).openStretchProperties(app, session, clips);
    },
  }),
];

function switchAll(id: string, label: string, from: 'realtime' | 'rendered', mode: 'realtime' | 'rendered') {
  return sessionCommand({
    id,
    label,
    enabled: ({ state }) => stretchedClips(state, from).length > 0,
    async run(session, app) {
      const clipStretcher = await loadStretcher();
      const ids = stretchedClips(session.state, from).map((clip) => clip.id);
      clipStretcher(app, session).apply(label, ids, { mode });
    },
  });
}
