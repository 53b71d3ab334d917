import type { AudioDocument } from '../../audio/audio-document';
import type { FrameSpan } from '../../core/frame-spans';

export interface PreviewRange {
  /** The frames in view. */
  readonly view: FrameSpan;
  /** The part of the view that the effect would change. Null: nothing to render. */
  readonly range: FrameSpan | null;
  /** Whether the range is too long to be rendered after every change. */
  readonly tooLong?: boolean;
}

/** The range to render for the preview of an effect. Null: no audio is in view. */
export function previewRange(doc: AudioDocument, maxSeconds = 120): PreviewRange | null {
  const start = Math.max(0, Math.floor(doc.view.start));
  const end = Math.min(doc.length, Math.ceil(doc.view.end));
  if (end <= start) return null;
  const view: FrameSpan = [start, end];
  const [from, to] = doc.editRange();
  const range: FrameSpan = [Math.max(start, from), Math.min(end, to)];
  const frames = range[1] - range[0];
  if (frames <= 0) return { view, range: null };
  return frames > maxSeconds * doc.sampleRate ? { view, range: null, tooLong: true } : { view, range };
}
