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
import { hasClips, sessionCommand, targetClips } from './session-command';

/** How selected clips begin and end, and how they pass into each other. */
export const fadeCommands: Command[] = [
  ...(['in', 'out'] as const).flatMap((edge) => [
    modeCommand(edge, 'None', 'none', 'No Fade', `No Fade ${nameOf(edge)}`),
    modeCommand(edge, 'On', 'fade', `Fade ${nameOf(edge)}`),
    modeCommand(edge, 'Crossfade', 'crossfade', 'Crossfade'),
    curveCommand(edge, 'Linear', 'Linear', fadeCurves.linear),
    curveCommand(edge, 'Log', 'Logarithmic', fadeCurves.log),
    curveCommand(edge, 'Cosine', 'Cosine', fadeCurves.cosine),
  ]),
  shapeCommand('clip.crossfadeSymmetric', 'Symmetrical', 'symmetric'),
  shapeCommand('clip.crossfadeAsymmetric', 'Asymmetrical', 'asymmetric'),
  sessionCommand({
    id: 'clip.autoCrossfade',
    label: 'Automatic Crossfades Enabled',
    checked: ({ state }) => state.autoCrossfade,
    run: (session) =>
      session.apply('Automatic Crossfades', {
        ...session.state,
        autoCrossfade: !session.state.autoCrossfade,
      }),
  }),
];

function nameOf(edge: ClipEdge): string {
  return edge === 'in' ? 'In' : 'Out';
}

/** What an edge of the first selected clip does: that is what the menus have checked. */
function currentMode(session: SessionDocument, edge: ClipEdge): FadeMode | null {
  const [first] = session.clipSelection;
  return first ? fadeMode(session.state, first, edge) : null;
}

function modeCommand(edge: ClipEdge, suffix: string, mode: FadeMode, label: string, step = label): Command {
  return sessionCommand({
    id: `clip.fade${nameOf(edge)}${suffix}`,
    label,
    enabled: (session) => (mode === 'crossfade' ? overlapsAt(session, edge) : hasClips(session)),
    checked: (session) => currentMode(session, edge) === mode,
    run: (session) => session.apply(step, setClipFadeMode(session.state, session.selectedClips, edge, mode)),
  });
}

/** Whether a selected clip has something to crossfade with there. */
function overlapsAt({ state, clipSelection, selectedClips }: SessionDocument, edge: ClipEdge): boolean {
  const tracks = new Set(clipSelection.map(({ trackId }) => trackId));
  return [...tracks].some((id) =>
    findOverlaps({ clips: clipsOnTrack(state, id) }).some((overlap) => selectedClips.has(overlap[edge])),
  );
}

/** An edge without a fade gets one, unless it crossfades: there the curve alone counts. */
function curveCommand(edge: ClipEdge, suffix: string, label: string, curve: number): Command {
  const field = fadeFields[edge];
  const isLog = (value: number) => value > 0 && value !== fadeCurves.cosine;
  return sessionCommand({
    id: `clip.fade${nameOf(edge)}${suffix}`,
    label,
    enabled: hasClips,
    checked(session) {
      const current = session.clipSelection[0]?.[field].curve;
      const matches = curve === fadeCurves.log ? isLog(current) : current === curve;
      return matches && currentMode(session, edge) !== 'none';
    },
    run(session) {
      const { state, selectedClips, sampleRate } = session;
      const crossfading = new Set(activeCrossfades(state).map((overlap) => overlap[edge]));
      const faded = setClipFade(state, selectedClips, edge, (clip) => {
        const length =
          clip[field].length || (crossfading.has(clip.id) ? 0 : defaultFadeLength(clip, sampleRate));
        return { curve, length };
      });
      session.apply(`Fade ${nameOf(edge)}`, faded);
    },
  });
}

function shapeCommand(id: string, label: string, crossfade: 'symmetric' | 'asymmetric'): Command {
  return sessionCommand({
    id,
    label,
    enabled: hasClips,
    checked: ({ clipSelection }) =>
      clipSelection.length > 0 && clipSelection.every((clip) => clip.crossfade === crossfade),
    run(session, _, args) {
      const ids = targetClips(session, args).map((clip) => clip.id);
      session.changeClips(`${label} Crossfade`, ids, { crossfade });
    },
  });
}
