import type { DspBuffer, DspModule } from '../../engine/dsp';

type Buffer = Pick<DspBuffer<Float32Array>, 'ptr' | 'n'>;
type Place = readonly [start: number, length: number];

/** The samples on each side that a gap is interpolated from. */
export const fillContext = 2048;

/** Interpolates a gap from the audio around it. Returns false if that fails. */
export function fillGap(dsp: DspModule, samples: Buffer, gap: Place): boolean {
  return dsp.x.rs_fill_gap(...withContext(samples, gap)) !== 0;
}

/**
 * Repairs a click with a margin on each side. `level` is its strength as a multiple of the threshold. Returns false if
 * it may be part of the sound, such as a drum stroke.
 */
export function repairChannelClick(
  dsp: DspModule,
  samples: Buffer,
  click: Place,
  { margin, level }: { margin: number; level: number },
): boolean {
  return dsp.x.rs_repair_click(...withContext(samples, click), margin, level) !== 0;
}

function withContext({ ptr, n }: Buffer, [start, length]: Place) {
  const from = Math.max(0, start - fillContext);
  const to = Math.min(n, start + length + fillContext);
  return [ptr + 4 * from, to - from, start - from, length] as const;
}
