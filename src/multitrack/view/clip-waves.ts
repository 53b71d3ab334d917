import { dbToGain } from '../../core/decibels';
import { getResolvedTheme } from '../../core/prefs/theme';
import { formatHexColor, parseCssColor, readCssVar } from '../../core/ui/colors';
import { loopPieces } from '../../session/graph/parts';
import type { Clip } from '../../session/records';
import type { WaveStrip } from '../../timeline/wave-strip';
import { type ClipRect, clipColor } from './clip-rects';
import type { MultitrackView } from './multitrack-view';

const minWaveHeight = 4;
const maxLoopPasses = 4000;
/** The maximum factor by which the gain of a clip scales its waveform. */
const maxAmp = 8;

/** A clip in the preview of a gesture: drawn at its new length, before its audio is stretched or remixed. */
export interface PreviewedClip extends Clip {
  readonly stretchPreview?: number;
  readonly remixPreview?: boolean;
}

/** Returns the waveforms of the visible clips' visible parts, in device pixels. */
export function clipWaveStrips(view: MultitrackView, rects: readonly ClipRect[], dpr: number): WaveStrip[] {
  const { doc, fpp, app } = view;
  const { pool } = doc;
  const isDark = getResolvedTheme() === 'dark';
  const showsGain = app.prefs.get('clipGainWaveform');
  const [from, to] = [doc.view.start - 2 * fpp, doc.view.end + 2 * fpp];
  // Rounded first to layout pixels, like the background of the clip.
  const edgeAt = (frame: number) => Math.round(Math.round(view.xOf(frame)) * dpr);
  const strips: WaveStrip[] = [];
  for (const { clip, row, visible, waveTop, waveHeight } of rects) {
    const channels = pool.get(clip.sourceId)?.channels ?? [];
    if (channels.length === 0 || waveHeight < minWaveHeight) continue;
    const stretch = (!clip.loop && (clip as PreviewedClip).stretchPreview) || 1;
    const color = clip.mute ? readCssVar('--text-faint') : waveColor(clipColor(clip, row.track), isDark);
    const amp = showsGain ? Math.min(maxAmp, dbToGain(clip.gain)) : 1;
    const height = (waveHeight * dpr) / channels.length;
    for (const [partStart, partEnd] of visible.parts) {
      const start = Math.max(partStart, from);
      const end = Math.min(partEnd, to);
      if (end <= start) continue;
      for (const piece of sourcePieces(clip, start, end, channels[0].length, stretch)) {
        const left = Math.max(0, edgeAt(piece.start));
        const right = Math.max(left + 1, edgeAt(piece.start + piece.length));
        const first = piece.offset + (view.frameAt(left / dpr) - piece.start) / stretch;
        channels.forEach((channel, index) => {
          const top = waveTop * dpr + index * height;
          strips.push({
            channel,
            start: first,
            framesPerPixel: fpp / dpr / stretch,
            left,
            right,
            top,
            bottom: top + height,
            amp,
            color,
          });
        });
      }
    }
  }
  return strips;
}

function sourcePieces(clip: Clip, start: number, end: number, sourceLength: number, stretch: number) {
  if (stretch === 1) return loopPieces(clip, start, end, sourceLength, maxLoopPasses);
  const offset = clip.offset + (start - clip.start) / stretch;
  const length = Math.min(end - start, (sourceLength - offset) * stretch);
  return length > 0 ? [{ start, offset, length }] : [];
}

const waveColorCache = new Map<string, string>();

/** The colour of a waveform: a lighter variant of the clip's colour, or a darker one in the light theme. */
function waveColor(color: string, dark: boolean): string {
  const key = `${dark} ${color}`;
  let variant = waveColorCache.get(key);
  if (!variant) {
    const [red, green, blue, alpha] = parseCssColor(color);
    const mix = (part: number) => (dark ? part + (1 - part) * 0.45 : part * 0.55);
    waveColorCache.set(key, (variant = formatHexColor([mix(red), mix(green), mix(blue), alpha])));
  }
  return variant;
}
