/*
 * Defines the commands that switch the metronome, open its pattern editor and choose its sound.
 * The sound commands are generated from metronomeSounds, one for each entry, and the check mark
 * goes to the id that metronomeSoundOf reports.
 */
import type { Command } from '../../core/command';
import { announce } from '../../core/ui/toast';
import { metronomeSounds } from '../../session/metronome-sounds';
import { metronomeSoundCommand, metronomeSoundOf, setMetronomeSound } from '../metronome-sound';
import { sessionCommand } from './session-command';

/** Commands for the metronome. Switching it and choosing its sound have no undo steps. */
export const metronomeCommands: Command[] = [
  sessionCommand({
    id: 'mt.metronome',
    label: 'Enable Metronome',
    checked: ({ state }) => state.metronome,
    run(session) {
      // Computed once outside the updater, so that the stored value and the announcement agree.
      const metronome = !session.state.metronome;
      // Goes through amendView instead of apply, which is what keeps the switch out of the undo
      // steps.
      session.amendView((state) => ({ ...state, metronome }));
      announce(`Metronome ${metronome ? 'on' : 'off'}`);
    },
  }),
  sessionCommand({
    id: 'mt.metronomePattern',
    label: 'Edit Pattern...',
    once: true,
    async run(session, app) {
      const { editMetronomePattern } = await import('../dialogs/metronome-pattern');
      await editMetronomePattern(app, session);
    },
  }),
  ...metronomeSounds.map(({ id, label }) =>
    sessionCommand({
      id: metronomeSoundCommand(id),
      label,
      checked: (session, app) => metronomeSoundOf(app, session) === id,
      run(session, app) {
        setMetronomeSound(app, session, id);
        announce(`Metronome sound ${label}`);
      },
    }),
  ),
];
