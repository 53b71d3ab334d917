import { clickContextSamples, windowPowerDb } from '../../effects/clicks';
import { type ClickDetectorSettings, detectClicks } from '../../effects/declick/detect-clicks';
import { fillGap } from '../../effects/declick/fill-gap';
import { type DeclickJob, repairClicks } from '../../effects/declick/repair-clicks';
import { type DeclipSettings, declipSamples } from '../../effects/declip/declip-samples';
import { type ClippingSettings, findClippedRuns } from '../../effects/declip/find-clipping';
import type { DspBuffer, DspModule } from '../../engine/dsp';

type Samples = Float32Array<ArrayBuffer>;

/** A gap of `length` samples from `start` on. */
export type Gap = readonly [start: number, length: number];

/**
 * The operations of scans and repairs on a block of samples. Positions are relative to the block. Every result is a new
 * array.
 */
export const diagnosticsOps = {
  /** Detects clicks. Returns three numbers for each: its first sample, its length, and its strength as a ratio. */
  clicks(dsp: DspModule, { samples, ...detection }: ClickDetectorSettings & { samples: Samples }): Samples {
    return detectClicks(dsp, samples, detection);
  },

  /** Detects clicks like `clicks`, with a fourth number for each: the level around the click in dB. */
  clickLevels(dsp: DspModule, args: Omit<ClickDetectorSettings, 'disc'> & { samples: Samples }): Samples {
    const { samples, k } = args;
    const clicks = diagnosticsOps.clicks(dsp, { ...args, disc: k });
    const levels = new Float32Array((clicks.length / 3) * 4);
    for (let i = 0, out = 0; i < clicks.length; i += 3, out += 4) {
      const [start, length] = clicks.subarray(i, i + 2);
      const end = start + length;
      levels.set(clicks.subarray(i, i + 3), out);
      levels[out + 3] = windowPowerDb(
        samples,
        start - clickContextSamples,
        start,
        end,
        end + clickContextSamples,
      );
    }
    return levels;
  },

  /** The level in dB of each whole window. */
  levels(_: DspModule, { samples, win }: { samples: Samples; win: number }): Samples {
    return Float32Array.from({ length: Math.floor(samples.length / win) }, (_, i) =>
      windowPowerDb(samples, i * win, (i + 1) * win, 0, 0),
    );
  },

  /** Detects clipped runs. Returns two numbers for each: its first sample and its length. */
  clips(_: DspModule, { samples, ...detection }: ClippingSettings & { samples: Samples }): Samples {
    return findClippedRuns(samples, detection);
  },

  /** The largest absolute sample. */
  peak(dsp: DspModule, { samples }: { samples: Samples }): number {
    return samples.length > 0 ? dsp.peaks(samples, samples.length)[0] : 0;
  },

  /** The largest absolute sample of each window. The last window may be shorter. */
  peaks(dsp: DspModule, { samples, win }: { samples: Samples; win: number }): Samples {
    return dsp.peaks(samples, win);
  },

  /** Interpolates gaps from their surroundings, which include the gaps filled before. */
  fill(dsp: DspModule, { samples, gaps }: { samples: Samples; gaps: readonly Gap[] }): Samples {
    return processCopy(dsp, samples, (buffer) => {
      for (const gap of gaps) fillGap(dsp, buffer, gap);
    });
  },

  /** Repairs clicks in the samples of all channels, one after the other. */
  declick(dsp: DspModule, { samples, ...job }: DeclickJob & { samples: Samples }): Samples {
    return processCopy(dsp, samples, (buffer) => repairClicks(dsp, buffer, job));
  },

  /** Restores clipped runs. */
  declip(dsp: DspModule, { samples, ...job }: DeclipSettings & { samples: Samples }): Samples {
    return declipSamples(dsp, samples, job);
  },
};

export type DiagnosticsOps = typeof diagnosticsOps;
export type DiagnosticsOp = keyof DiagnosticsOps;
export type OpArguments<Op extends DiagnosticsOp> = Parameters<DiagnosticsOps[Op]>[1];
export type OpResult<Op extends DiagnosticsOp> = ReturnType<DiagnosticsOps[Op]>;

function processCopy(dsp: DspModule, samples: Samples, work: (buffer: DspBuffer<Samples>) => void): Samples {
  const buffer = dsp.copyIn(samples);
  try {
    work(buffer);
    return buffer.view().slice();
  } finally {
    buffer.free();
  }
}

export function runOp<Op extends DiagnosticsOp>(dsp: DspModule, op: Op, args: OpArguments<Op>): OpResult<Op> {
  const run = diagnosticsOps[op] as (dsp: DspModule, args: OpArguments<Op>) => OpResult<Op>;
  return run(dsp, args);
}
