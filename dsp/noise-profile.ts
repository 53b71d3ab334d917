import { floatAt, pointerTo, setFloat } from './kit/floats';
import { closeInstance, freeInstance, openInstance } from './kit/memory';
import { hannWindow } from './kit/window';
import { SpectrumAnalyzer } from './spectrum';

/**
 * Adds the power spectra of all complete frames to `sums`, with a hop of a quarter of their size. Returns their number.
 * A sine at full scale has the power 1, as in `SpectrumAnalyzer`.
 */
export function rs_noise_profile(samples: usize, length: i32, size: i32, sums: usize): i32 {
  if (length < size) return 0;
  openInstance();
  const analyzer = new SpectrumAnalyzer(size, hannWindow);
  const hop = size / 4;
  const frames = (length - size) / hop + 1;
  const last = size / 2;
  for (let frame = 0; frame < frames; frame++) {
    analyzer.analyze(pointerTo(samples, frame * hop), size);
    for (let bin = 0; bin < last; bin += 4) {
      const four = pointerTo(sums, bin);
      v128.store(four, f32x4.add(v128.load(four), analyzer.powers(pointerTo(0, bin))));
    }
    setFloat(sums, last, floatAt(sums, last) + f32x4.extract_lane(analyzer.powers(pointerTo(0, last)), 0));
  }
  freeInstance(closeInstance(analyzer));
  return frames;
}
