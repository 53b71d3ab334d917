import type { DspBuffer, DspModule } from '../../engine/dsp';

type Buffer = Pick<DspBuffer<Float32Array>, 'ptr' | 'n'>;
type Place = readonly [start: number, length: number];

/** Samples on each side of a gap that it is rebuilt from. */
export const fillContext = 2048;

/** Rebuilds a gap out of what is around it. False where there is nothing to build from. */
export function fillGap(dsp: DspModule, samples: Buffer, gap: Place): boolean {
  return dsp.x.rs_fill_gap(...withContext(samples, gap)) !== 0;
}

/**
 * Rebuilds a click that has a margin on each side and stands out by `level` times what was asked for. False where that
 * would change the sound around it, so that it may be a stroke.
 */
export function mendClick(
  dsp: DspModule,
  samples: Buffer,
  click: Place,
  { margin, level }: { margin: number; level: number },
): boolean {
  return dsp.x.rs_mend_click(...withContext(samples, click), margin, level) !== 0;
}

function withContext({ ptr, n }: Buffer, [start, length]: Place) {
  const from = Math.max(0, start - fillContext);
  const to = Math.min(n, start + length + fillContext);
  return [ptr + 4 * from, to - from, start - from, length] as const;
}
