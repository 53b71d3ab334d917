import { viewOf } from './bytes';

const loopsAt = 36;
const loopBytes = 24;

/** Converts the sampler chunk (smpl) of a WAV file to another sample rate, including its loops. */
export function resampleLoops(
  body: Uint8Array<ArrayBuffer>,
  from: number,
  to: number,
): Uint8Array<ArrayBuffer> {
  if (from === to || body.length < loopsAt) return body;
  const resampled = body.slice();
  const view = viewOf(resampled);
  const scale = (frame: number) => Math.round((frame * to) / from);
  view.setUint32(8, Math.round(1e9 / to), true);
  const loops = Math.min(view.getUint32(28, true), Math.floor((body.length - loopsAt) / loopBytes));
  for (let i = 0; i < loops; i++) {
    const at = loopsAt + i * loopBytes;
    view.setUint32(at + 8, scale(view.getUint32(at + 8, true)), true);
    // The end of a loop is inclusive.
    view.setUint32(at + 12, scale(view.getUint32(at + 12, true) + 1) - 1, true);
  }
  return resampled;
}
