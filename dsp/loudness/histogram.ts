/** The absolute gate, in LUFS. */
const absoluteGate: f64 = -70;
const stepsPerUnit: f64 = 100;
const steps: i32 = 12000;

/** Converts the weighted mean square to LUFS. */
export function loudnessOf(energy: f64): f64 {
  return 10 * Math.log10(energy) - 0.691;
}

/** A histogram of the loudness of blocks, in steps of 0.01 LU. */
export class LoudnessHistogram {
  private counts: StaticArray<f64> = new StaticArray<f64>(steps);
  private energies: StaticArray<f64> = new StaticArray<f64>(steps);

  clear(): void {
    this.counts.fill(0);
    this.energies.fill(0);
  }

  add(energy: f64): void {
    const step = stepOf(energy);
    if (step < 0) return;
    this.counts[step] += 1;
    this.energies[step] += energy;
  }

  /** The mean energy of all blocks above the relative gate, `gate` LU below the mean. 0: no blocks. */
  gatedMean(gate: f64): f64 {
    return this.meanFrom(this.gateStep(gate));
  }

  /** The loudness range in LU: from the 10th to the 95th percentile of the blocks above the relative gate. */
  range(gate: f64): f64 {
    const first = this.gateStep(gate);
    let count: f64 = 0;
    for (let step = first; step < steps; step++) count += this.counts[step];
    if (count == 0) return 0;
    return (this.stepAt(first, 0.95 * (count - 1)) - this.stepAt(first, 0.1 * (count - 1))) / stepsPerUnit;
  }

  /** The step of the block with this rank, counted from step `first`. */
  private stepAt(first: i32, rank: f64): i32 {
    let step = first;
    for (let passed = this.counts[step]; passed <= Math.round(rank); passed += this.counts[step]) step++;
    return step;
  }

  private gateStep(gate: f64): i32 {
    return max(0, stepOf(this.meanFrom(0) * Math.pow(10, -gate / 10)));
  }

  private meanFrom(first: i32): f64 {
    let count: f64 = 0;
    let energy: f64 = 0;
    for (let step = first; step < steps; step++) {
      count += this.counts[step];
      energy += this.energies[step];
    }
    return count > 0 ? energy / count : 0;
  }
}

/** -1: below the absolute gate. */
function stepOf(energy: f64): i32 {
  const step = (loudnessOf(energy) - absoluteGate) * stepsPerUnit;
  return step >= 0 ? <i32>Math.min(step, steps - 1) : -1;
}
