/*
 * Builds the commands that set the mode and curve of fades and the shape of crossfades. Mode and
 * curve commands are generated for both clip edges, with the edge name as part of their ids. The
 * check marks for modes and curves follow the first selected clip, while the edits apply to all
 * selected ones. Whether an edge can be crossfaded depends on the overlaps of clips on the same
 * track.
 */
import type { Command } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import {
  defaultFadeLength,
  type FadeMode,
  fadeMode,
  setClipFade,
  setClipFadeMode,
} from '../../session/edits/fades';
import { activeCrossfades, findOverlaps } from '../../session/edits/overlaps';
import { clipsOnTrack } from '../../session/queries';
import { type ClipEdge, fadeCurves, fadeFields } from '../../session/records';
import { hasSelectedClips, sessionCommand, targetClips } from './session-command';

/** Commands for the fades and crossfades of the selected clips. */
export const fadeCommands: Command[] = [
  ...(['in', 'out'] as const).flatMap((edge) => [
    fadeModeCommand(edge, 'None', 'none', 'No Fade', `No Fade ${edgeName(edge)}`),
    fadeModeCommand(edge, 'On', 'fade', `Fade ${edgeName(edge)}`),
    fadeModeCommand(edge, 'Crossfade', 'crossfade', 'Crossfade'),
    fadeCurveCommand(edge, 'Linear', 'Linear', fadeCurves.linear),
    fadeCurveCommand(edge, 'Log', 'Logarithmic', fadeCurves.log),
    fadeCurveCommand(edge, 'Cosine', 'Cosine', fadeCurves.cosine),
  ]),
  crossfadeShapeCommand('clip.crossfadeSymmetric', 'Symmetrical', 'symmetric'),
  crossfadeShapeCommand('clip.crossfadeAsymmetric', 'Asymmetrical', 'asymmetric'),
  sessionCommand({
    id: 'clip.autoCrossfade',
    label: 'Automatic Crossfades Enabled',
    checked: ({ state }) => state.autoCrossfade,
    // The setting is part of the session state, so it is switched by an edit with its own step, on
    // a copy of the state.
    run: (session) =>
      session.apply('Automatic Crossfades', {
        ...session.state,
        autoCrossfade: !session.state.autoCrossfade,
      }),
  }),
];

/**
 * The result becomes part of command ids such as clip.fadeInLog, which the context menu lists.
 * Other words here would break those references.
 */
function edgeName(edge: ClipEdge): string {
  return edge === 'in' ? 'In' : 'Out';
}

/** Returns the fade mode of the first selected clip, which the menus show as checked. */
function currentMode(session: SessionDocument, edge: ClipEdge): FadeMode | null {
  // Without a selection the result is null, which equals no mode, so no mode is checked.
  const [first] = session.clipSelection;
  return first ? fadeMode(session.state, first, edge) : null;
}

function fadeModeCommand(
  edge: ClipEdge,
  suffix: string,
  mode: FadeMode,
  label: string,
  step = label,
): Command {
  return sessionCommand({
    id: `clip.fade${edgeName(edge)}${suffix}`,
    label,
    // A crossfade needs a second clip that overlaps at this edge. The other modes work on any
    // selected clip.
    enabled: (session) => (mode === 'crossfade' ? hasOverlapAt(session, edge) : hasSelectedClips(session)),
    checked: (session) => currentMode(session, edge) === mode,
    run: (session) => session.apply(step, setClipFadeMode(session.state, session.selectedClips, edge, mode)),
  });
}

/** Whether another clip overlaps a selected one at this edge, so that they can be crossfaded. */
function hasOverlapAt({ state, clipSelection, selectedClips }: SessionDocument, edge: ClipEdge): boolean {
  // Collected in a set, so that a track with several selected clips is searched only once.
  const tracks = new Set(clipSelection.map(({ trackId }) => trackId));
  return [...tracks].some((id) =>
    findOverlaps({ clips: clipsOnTrack(state, id) }).some((overlap) => selectedClips.has(overlap[edge])),
  );
}

/** Sets the curve of a fade. An edge without a fade gets one of the default length, unless it is crossfaded. */
function fadeCurveCommand(edge: ClipEdge, suffix: string, label: string, curve: number): Command {
  const field = fadeFields[edge];
  // Every positive curve value except the cosine one counts as logarithmic, so a value that
  // differs from the preset still gets a check mark.
  const isLog = (value: number) => value > 0 && value !== fadeCurves.cosine;
  return sessionCommand({
    id: `clip.fade${edgeName(edge)}${suffix}`,
    label,
    enabled: hasSelectedClips,
    checked(session) {
      // This is undefined without a selection and then matches no curve, because undefined > 0 is
      // false too.
      const current = session.clipSelection[0]?.[field].curve;
      const matches = curve === fadeCurves.log ? isLog(current) : current === curve;
      // A clip has a curve value even where it has no fade, so the mode is checked as well.
      return matches && currentMode(session, edge) !== 'none';
    },
    run(session) {
      const { state, selectedClips, sampleRate } = session;
      const crossfading = new Set(activeCrossfades(state).map((overlap) => overlap[edge]));
      const faded = setClipFade(state, selectedClips, edge, (clip) => {
        // A length other than 0 is kept, so 4,800 frames stay 4,800. A length of 0 stays 0 at an
        // active crossfade, where only the curve changes, and becomes the default length
        // elsewhere.
        const length =
          clip[field].length || (crossfading.has(clip.id) ? 0 : defaultFadeLength(clip, sampleRate));
        return { curve, length };
      });
      session.apply(`Fade ${edgeName(edge)}`, faded);
    },
  });
}

function crossfadeShapeCommand(id: string, label: string, crossfade: 'symmetric' | 'asymmetric'): Command {
  return sessionCommand({
    id,
    label,
    enabled: hasSelectedClips,
    // Checked only if all selected clips share this shape. The length check is needed because
    // every() accepts an empty selection.
    checked: ({ clipSelection }) =>
      clipSelection.length > 0 && clipSelection.every((clip) => clip.crossfade === crossfade),
    run(session, _, args) {
      const ids = targetClips(session, args).map((clip) => clip.id);
      session.changeClips(`${label} Crossfade`, ids, { crossfade });
    },
  });
}
