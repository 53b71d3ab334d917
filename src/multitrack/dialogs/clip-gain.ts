import { clamp, roundTo } from '../../core/numbers';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, cancelAndOk, readNumber, trackTouched } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { clipRmsLevel, gainLimits } from '../../session/clip-sound';
import type { SessionDocument } from '../../session/document';
import { updateClips } from '../../session/edits/clips';
import type { Clip } from '../../session/records';
import './clip-gain.css';

/**
 * Sets the same gain for all clips. The field shows the gain of the first clip, and changes nothing until it is edited.
 */
export async function editClipGain(session: SessionDocument, clips: readonly Clip[]): Promise<void> {
  const field = buildNumberField({ ...gainLimits, step: 0.1, value: clips[0].gain });
  const body = buildElement('div.form', buildFields(['Gain (dB):', field]));
  const touched = trackTouched(field);
  if (!(await showDialog({ title: 'Clip Gain', body, buttons: cancelAndOk }))) return;
  const gain = touched.has(field) ? readNumber(field, Number.NaN) : Number.NaN;
  const ids = clips.map(({ id }) => id);
  if (Number.isFinite(gain)) session.changeClips('Clip Gain', ids, { gain });
}

/** Matches the RMS levels of clips by their gains. Their audio doesn't change. */
export async function matchClipLevels(session: SessionDocument, clips: readonly Clip[]): Promise<void> {
  const levels = new Map<string, number>();
  for (const clip of clips) levels.set(clip.id, await clipRmsLevel(session, clip));
  const loudest = Math.max(-20, ...[...levels.values()].filter(Number.isFinite));
  const preset = Math.round(loudest);
  const field = buildNumberField({ step: 0.5, value: preset });
  const confirmed = await showDialog({
    title: 'Match Clip Loudness',
    body: buildElement(
      'div.form.match-clips',
      buildElement(
        'p.note',
        'Sets each selected clip’s gain so their average (RMS) levels match the target.',
      ),
      buildFields(['Target (dB RMS):', field]),
    ),
    buttons: [cancelAndOk[0], { label: 'Match', value: true, primary: true }],
  });
  if (!confirmed) return;
  const target = readNumber(field, preset);
  const matched = updateClips(session.state, levels.keys(), ({ id, gain }) => {
    const matchedGain = gain + target - levels.get(id)!;
    return Number.isFinite(matchedGain)
      ? { gain: clamp(roundTo(matchedGain, 1), gainLimits.min, gainLimits.max) }
      : {};
  });
  session.apply('Match Clip Loudness', matched);
}
