/*
 * Builds the commands that edit clips of a multitrack session. Most handlers read the session's
 * current state, pass it to an edit function that returns a new state, and hand the result to
 * session.apply with the name of the step. A falsy result of apply is taken as "nothing changed",
 * which some commands answer with a status message. The trim, flag, order and nudge commands
 * differ only in a few parameters, so the factories further down create them.
 */
import type { Command } from '../../core/command';
import { promptText } from '../../core/ui/dialog';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import { moveClips, updateClips } from '../../session/edits/clips';
import { silenceClipRange } from '../../session/edits/envelopes';
import {
  bringClipsToFront,
  groupClips,
  removeFromGroup,
  sendClipsToBack,
  ungroupClips,
} from '../../session/edits/groups';
import {
  loopClips,
  selectionAfterSplit,
  splitClipsAt,
  trimClip,
  trimClipsToRange,
} from '../../session/edits/trim';
import { clipEnd, clipsInRange, findClip, findTrack, trackClips } from '../../session/queries';
import type { Clip, ClipEdge, SessionState } from '../../session/records';
import { viewSpan, viewWidth } from '../../timeline/commands/steps';
import { openColorMenu } from '../color-menu';
import { hasSelectedClips, hasTimeSelection, sessionCommand, targetClips } from './session-command';

/**
 * Length of the ramp around silenced ranges. The command multiplies it by the sample rate, so at
 * 48,000 Hz it is 144 frames.
 */
const silenceRampSeconds = 0.003;
/**
 * Width of one nudge step on screen. The nudge commands convert it to frames at the current zoom.
 */
const nudgePixels = 5;
const nothingToSplit = 'No clip under the playhead to split';

/** Commands that edit clips. */
export const clipCommands: Command[] = [
  sessionCommand({
    id: 'clip.rename',
    label: 'Rename...',
    // The handler destructures the first selected clip without a check, so it relies on this
    // condition.
    enabled: ({ selectedClips }) => selectedClips.size === 1,
    async run(session) {
      // The id is taken before the dialog opens, so the new name goes to this clip even if the
      // selection changes while the prompt waits.
      const [{ id, name: value }] = session.clipSelection;
      const name = await promptText({ title: 'Rename Clip', label: 'Clip name:', value });
      // A missing or blank answer leaves the clip as it is. Outer spaces are dropped, so "  Intro
      // " is stored as "Intro".
      if (name?.trim()) session.changeClips('Rename Clip', [id], { name: name.trim() });
    },
  }),
  sessionCommand({
    id: 'clip.split',
    label: 'Split',
    run(session, app) {
      const { state, clipSelection, selectedTrack } = session;
      // Selected clips take precedence. The clips of the selected track are considered only if no
      // clip is selected.
      const clips = clipSelection.length > 0 ? clipSelection : trackClips(state, selectedTrack ?? '');
      if (splitClips(session, 'Split', idsOf(clips), app.playhead)) announce('Clip split');
      else app.setStatus(nothingToSplit);
    },
  }),
  sessionCommand({
    id: 'clip.splitAll',
    label: 'Split All Clips Under Playhead',
    run(session, app) {
      // Passes null instead of ids, so neither the selection nor the selected track narrows down
      // the split.
      if (!splitClips(session, 'Split All', null, app.playhead)) app.setStatus(nothingToSplit);
    },
  }),
  sessionCommand({
    id: 'clip.silenceTime',
    label: 'Silence Time Selection in Selected Clips',
    enabled: hasClipsInTimeSelection,
    run(session, { prefs }) {
      const { state, selectedClips, selection, sampleRate } = session;
      // The time selection is in frames, so the ramp is converted from seconds to the same unit.
      const ramp = silenceRampSeconds * sampleRate;
      const silenced = silenceClipRange(state, selectedClips, selection.start, selection.end, ramp);
      session.apply('Silence Time in Clips', silenced);
      // The silence is drawn as volume envelopes, which may be hidden.
      prefs.set('clipVolumeEnvelopes', true);
    },
  }),
  sessionCommand({
    id: 'edit.trimToSelection',
    label: 'Trim to Time Selection',
    enabled: (session) => hasSelectedClips(session) && hasTimeSelection(session),
    run(session, app) {
      const { state, selectedClips, selection } = session;
      // The edit functions get only the state, so the lengths of the sources are handed in as a
      // callback.
      const lengthOf = (sourceId: string) => session.sourceLength(sourceId);
      const trimmed = trimClipsToRange(state, selectedClips, selection.start, selection.end, lengthOf);
      // The command is enabled as soon as there are selected clips and a time selection, even if
      // they don't meet. Such a trim can leave the state unchanged, hence the message.
      if (!session.apply('Trim to Selection', trimmed)) {
        app.setStatus('No selected clip to trim to the selected time');
      }
    },
  }),
  sessionCommand({
    id: 'clip.trimToSelection',
    label: 'Trim to Time Selection',
    enabled: (session) => hasSelectedClips(session) && hasTimeSelection(session),
    // Runs the other command, so that both ids share one implementation and one step name.
    run: (_, { commands }) => commands.run('edit.trimToSelection'),
  }),
  trimCommand('clip.trimInToPlayhead', 'Trim Start to Playhead', 'in', 'Trim Start'),
  trimCommand('clip.trimOutToPlayhead', 'Trim End to Playhead', 'out', 'Trim End'),
  flagCommand('clip.lock', 'Lock in Time', 'locked', ['Lock Clip', 'Unlock Clip']),
  flagCommand('clip.loop', 'Loop', 'loop', ['Loop Clip', 'Unloop Clip'], (session, ids, loop) =>
    loopClips(session.state, ids, loop, (id) => session.sourceLength(id)),
  ),
  flagCommand('clip.mute', 'Mute', 'mute', ['Mute Clip', 'Unmute Clip']),
  sessionCommand({
    id: 'clip.gain',
    label: 'Clip Gain...',
    once: true,
    enabled: hasSelectedClips,
    async run(session) {
      // Read before the import is awaited, so the dialog gets the clips that were selected when
      // the command started.
      const clips = session.clipSelection;
      return (await import('../dialogs/clip-gain')).editClipGain(session, clips);
    },
  }),
  sessionCommand({
    id: 'clip.matchLoudness',
    label: 'Match Clip Loudness...',
    once: true,
    enabled: hasSelectedClips,
    async run(session) {
      const clips = session.clipSelection;
      return (await import('../dialogs/clip-gain')).matchClipLevels(session, clips);
    },
  }),
  sessionCommand({
    id: 'clip.speechAlign',
    label: 'Automatic Speech Alignment...',
    once: true,
    // Alignment takes exactly two clips, and both sources must have a length. A length of 0 means
    // that the media is offline.
    enabled: (session) =>
      session.selectedClips.size === 2 &&
      session.clipSelection.every(({ sourceId }) => session.sourceLength(sourceId) > 0),
    async run(session, app) {
      const clips = session.clipSelection;
      return (await import('../dialogs/align-speech')).alignSelectedClips(app, session, clips);
    },
  }),
  sessionCommand({
    id: 'clip.group',
    label: 'Group Clips',
    enabled: ({ selectedClips }) => selectedClips.size > 1,
    run: (session) => session.apply('Group Clips', groupClips(session.state, session.selectedClips)),
  }),
  sessionCommand({
    id: 'clip.ungroup',
    label: 'Ungroup Selected Clips',
    // One grouped clip in the selection is enough. The others may be ungrouped.
    enabled: ({ clipSelection }) => clipSelection.some(({ groupId }) => groupId),
    run: (session) => session.apply('Ungroup Clips', ungroupClips(session.state, session.selectedClips)),
  }),
  sessionCommand({
    id: 'clip.suspendGroups',
    label: 'Suspend Groups',
    checked: ({ groupsSuspended }) => groupsSuspended,
    run(session) {
      const { focusClipId, selectedClips } = session;
      session.groupsSuspended = !session.groupsSuspended;
      // Suspending reduces the selection to the focus clip, or to nothing if that clip isn't
      // selected. With A, B and C selected and the focus on B, only B remains.
      const focused = focusClipId && selectedClips.has(focusClipId) ? [focusClipId] : [];
      // The flag has to change first, because selectClips should run under the new group setting.
      // Resuming sends the current selection through it once more.
      session.selectClips(session.groupsSuspended ? focused : [...selectedClips]);
      announce(`Groups ${session.groupsSuspended ? 'suspended' : 'resumed'}`);
    },
  }),
  sessionCommand({
    id: 'clip.removeFromGroup',
    label: 'Remove Focus Clip from Group',
    // Checks that the focus clip exists, is selected and has a group. The handler depends on this
    // when it asserts that the id isn't null.
    enabled: ({ state, focusClipId, selectedClips }) =>
      focusClipId && selectedClips.has(focusClipId) && findClip(state, focusClipId)?.groupId,
    run(session) {
      const id = session.focusClipId!;
      // The third argument sets the selection that goes with the edit, here just the clip that
      // left the group.
      session.apply('Remove Clip from Group', removeFromGroup(session.state, id), { clips: [id] });
    },
  }),
  orderCommand('clip.bringToFront', 'Bring to Front', bringClipsToFront),
  orderCommand('clip.sendToBack', 'Send to Back', sendClipsToBack),
  sessionCommand({
    id: 'clip.color',
    label: 'Clip Color...',
    enabled: hasSelectedClips,
    run(session, app) {
      // The menu calls setColor later, so the clips are kept from the moment it opened. It shows
      // the color of the first one, and also receives the color of that clip's track.
      const clips = session.clipSelection;
      const setColor = (color: string | null) => session.changeClips('Clip Color', idsOf(clips), { color });
      openColorMenu(app, clips[0].color, setColor, findTrack(session.state, clips[0].trackId)?.color);
    },
  }),
  nudgeCommand('clip.nudgeLeft', 'Nudge Left', -1),
  nudgeCommand('clip.nudgeRight', 'Nudge Right', 1),
  nudgeCommand('clip.nudgeLeft5', 'Nudge Left 5 Steps', -5),
  nudgeCommand('clip.nudgeRight5', 'Nudge Right 5 Steps', 5),
  nudgeCommand('clip.nudgeUp', 'Nudge Up', 0, -1),
  nudgeCommand('clip.nudgeDown', 'Nudge Down', 0, 1),
];

function idsOf(clips: readonly Clip[]): string[] {
  return clips.map(({ id }) => id);
}

/** Whether a selected clip is within the time selection. */
export function hasClipsInTimeSelection(session: SessionDocument): boolean {
  const { state, selection, selectedClips } = session;
  return (
    hasTimeSelection(session) &&
    clipsInRange(state, selection.start, selection.end).some(({ id }) => selectedClips.has(id))
  );
}

/**
 * Splits clips at a frame and returns the result of apply, by which the callers tell whether
 * anything was split. The new selection is worked out from the states before and after the split
 * and the former selection, so it has to be computed before the edit is applied.
 */
function splitClips(session: SessionDocument, label: string, ids: Iterable<string> | null, frame: number) {
  const { state, selectedClips } = session;
  const split = splitClipsAt(state, ids, frame, (id) => session.sourceLength(id));
  return session.apply(label, split, { clips: selectionAfterSplit(state, split, selectedClips) });
}

/**
 * Creates a command that moves one edge of the selected clips to the playhead, as a single step
 * for all of them.
 */
function trimCommand(id: string, label: string, edge: ClipEdge, step: string): Command {
  return sessionCommand({
    id,
    label,
    enabled: hasSelectedClips,
    run(session, app) {
      const { playhead } = app;
      // Each trim builds on the result of the one before. Starting from session.state every time
      // would keep only the last clip's trim.
      let { state } = session;
      for (const clip of session.clipSelection) {
        // The playhead must be strictly inside the clip. For a clip from 1,000 to 5,000, a
        // playhead at 3,000 trims, but 1,000 and 5,000 are skipped, since a trim there would
        // change nothing or leave no length.
        if (clip.start >= playhead || clipEnd(clip) <= playhead) continue;
        state = trimClip(state, clip.id, edge, playhead, session.sourceLength(clip.sourceId));
      }
      // If all clips were skipped, this is still the session's own state object, so there is
      // nothing to apply.
      if (!session.apply(step, state)) app.setStatus('No selected clip under the playhead to trim');
    },
  });
}

/** Sets the flag of all clips. If all have it, clears it. */
function flagCommand(
  id: string,
  label: string,
  flag: 'locked' | 'loop' | 'mute',
  [on, off]: readonly [on: string, off: string],
  edit = ({ state }: SessionDocument, ids: string[], value: boolean) =>
    updateClips(state, ids, { [flag]: value }),
): Command {
  // The length check matters because every() is true for an empty array, which would show the flag
  // as set without any clip.
  const isOn = (clips: readonly Clip[]) => clips.length > 0 && clips.every((clip) => clip[flag]);
  return sessionCommand({
    id,
    label,
    // The same lookup with the same arguments is used for enabling, for the check mark and for the
    // edit, so that all of them refer to the same clips.
    enabled: (session, _, args) => targetClips(session, args).length > 0,
    checked: (session, _, args) => isOn(targetClips(session, args)),
    run(session, _, args) {
      const clips = targetClips(session, args);
      // A mixed selection is turned on first. If two of three clips are muted, the first run mutes
      // all three and the next one unmutes them.
      const turnsOn = !isOn(clips);
      session.apply(turnsOn ? on : off, edit(session, idsOf(clips), turnsOn));
    },
  });
}

/**
 * Creates a command that changes the stacking order. The label also names the step.
 */
function orderCommand(
  id: string,
  label: string,
  edit: (state: SessionState, ids: Iterable<string>) => SessionState,
): Command {
  return sessionCommand({
    id,
    label,
    enabled: hasSelectedClips,
    run: (session) => session.apply(label, edit(session.state, session.selectedClips)),
  });
}

/** A step has a constant width in pixels, so it is finer at higher zoom levels. */
function nudgeCommand(id: string, label: string, steps: number, rows = 0): Command {
  return sessionCommand({
    id,
    label,
    autoRepeats: true,
    enabled: hasSelectedClips,
    run(session, app, args) {
      // If 480,000 frames are shown on 1,000 pixels, a pixel is 480 frames and a step of 5 pixels
      // is 2,400 frames. "Nudge Left 5 Steps" then moves by -12,000 frames.
      const framesPerPixel = viewSpan(session) / viewWidth(app);
      // At high zoom a step may round to 0 frames, so it is at least 1. Vertical nudges pass 0
      // steps, which gives 0 frames, and move by rows only.
      const frames = steps * Math.max(1, Math.round(framesPerPixel * nudgePixels));
      const moved = moveClips(session.state, session.selectedClips, frames, rows);
      // Repeats of a held key skip this call and can merge into one step through the coalesce key.
      // A new key press ends the gesture first and so gets a step of its own.
      if (!args?.held) session.endGesture();
      session.apply('Nudge', moved, { coalesce: 'nudge' });
    },
  });
}
