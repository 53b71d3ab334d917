import type { SampleChannel } from '../../audio/samples';
import { gainToDb } from '../../core/decibels';
import type { FrameSpan } from '../../core/frame-spans';
import { clickPopEliminator, declicker } from '../../effects/catalogue/click-repair';
import { declipper } from '../../effects/catalogue/declipper';
import { deleteSilence, markAudio } from '../../effects/catalogue/silence';
import {
  type ClickCurves,
  type ClickSearchValues,
  clickCoreWidth,
  clickDetectLevel,
  clickDetectSettings,
  clickMaxRun,
  clickStrength,
} from '../../effects/clicks';
import { detectContext } from '../../effects/declick/detect-clicks';
import { clippingContext, clippingLevel } from '../../effects/declip/find-clipping';
import type { EffectDefinition } from '../../effects/definition';
import { type Detection, mergeClicks, mergeDetections } from '../../effects/detections';
import type { EffectValues } from '../../effects/params';
import { pieceFrames } from '../../effects/pieces';
import {
  audioRegionMarkers,
  blockPeaksDb,
  findSilences,
  type SilenceValues,
  silenceBlockSize,
} from '../../effects/silence';
import { normalizeValues } from '../../effects/values';
import { type DiagnosticProblem, listProblems } from './problems';
import { type DiagnosticsJob, type DiagnosticsRunner, mapConcurrently, withRunner } from './runner';

export interface DiagnosticScanResult {
  readonly problems: DiagnosticProblem[];
  readonly info: {
    /** For "levels": the level of each window in dB, one channel after the other. */
    readonly dbs?: readonly number[];
    /** For "declipper": the lowest absolute sample that counts as clipped. 0 for silence. */
    readonly level?: number;
    /** For "deleteSilence" and "markAudio": the length of the windows that were measured, in frames. */
    readonly win?: number;
  };
}

export interface ScanRequest extends DiagnosticsJob {
  readonly effect: string;
  /** The values of the effect that repairs the problems. */
  readonly values: EffectValues;
  readonly channels: readonly SampleChannel[];
  readonly rate: number;
  /** The frames to scan. */
  readonly start: number;
  readonly end: number;
  /** Restricts the scan to blocks that contain these ranges. There it finds the same as a full scan. */
  readonly near?: readonly Pick<DiagnosticProblem, 'start' | 'end'>[];
}

interface Scan<Values> extends Omit<ScanRequest, 'runner' | 'values'> {
  readonly runner: DiagnosticsRunner;
  readonly values: Values;
}

type Scanner<Values> = (scan: Scan<Values>) => Promise<DiagnosticScanResult>;

const scanners = new Map<string, Scanner<EffectValues>>([
  ['declicker', scanFor(declicker, findClicks)],
  ['clickPop', scanFor(clickPopEliminator, findClicksAndPops)],
  ['levels', measureLevels],
  ['declipper', scanFor(declipper, findClipping)],
  ['deleteSilence', scanFor(deleteSilence, findSilentRanges)],
  ['markAudio', scanFor(markAudio, findSounds)],
]);

/** Returns a scanner that gets the normalized values of an effect. */
function scanFor<Values>(
  effect: EffectDefinition<Values>,
  find: Scanner<NoInfer<Values>>,
): Scanner<EffectValues> {
  return (scan) => find({ ...scan, values: normalizeValues(effect, scan.values) });
}

/** Scans a range for one kind of problem. Only a few blocks are in memory at a time. */
export async function scanDiagnostic({ values, ...request }: ScanRequest): Promise<DiagnosticScanResult> {
  const scan = scanners.get(request.effect);
  if (!scan) throw new Error(`Unknown diagnostic "${request.effect}".`);
  return withRunner(request, (runner) => scan({ ...request, runner, values }));
}

async function findClicks(scan: Scan<ClickSearchValues>): Promise<DiagnosticScanResult> {
  const { passes, ...detection } = clickDetectSettings(scan.values);
  const detections = await detectInBlocks(scan, {
    detect: (samples) => scan.runner.run('clicks', { samples, ...detection }),
    fields: 3,
    measure: ([, , ratio]) => ({ level: ratio / detection.k }),
  });
  return { problems: listClicks(detections, scan), info: {} };
}

/**
 * Finds every click above the lowest point of the Detect curve, so that the curve can be changed without another scan.
 */
async function findClicksAndPops(scan: Scan<ClickSearchValues & ClickCurves>): Promise<DiagnosticScanResult> {
  const { values } = scan;
  const oversample = values.oversample / 100;
  const detection = { k: clickDetectLevel(values), maxRun: clickMaxRun(values), oversample };
  const detections = await detectInBlocks(scan, {
    detect: (samples) => scan.runner.run('clickLevels', { samples, ...detection }),
    fields: 4,
    measure: ([, length, ratio, db]) => ({
      level: clickStrength(ratio),
      db,
      core: clickCoreWidth(length, oversample),
    }),
  });
  return { problems: listClicks(detections, scan), info: {} };
}

function listClicks(detections: readonly Detection[], { start, end }: Scan<unknown>): DiagnosticProblem[] {
  return listProblems(mergeClicks(detections, start, end), 'click');
}

async function measureLevels(scan: Scan<unknown>): Promise<DiagnosticScanResult> {
  const win = Math.max(64, Math.round(scan.rate * 0.05));
  const levels = await scanBlocks(scan, (samples) => scan.runner.run('levels', { samples, win }));
  return { problems: [], info: { dbs: levels.flatMap((block) => [...block]) } };
}

async function findClipping(
  scan: Scan<{ readonly tolerance: number; readonly minRun: number }>,
): Promise<DiagnosticScanResult> {
  const { runner, values, onProgress } = scan;
  const halfProgress = (from: number) => ({ onProgress: (done: number) => onProgress?.(from + done / 2) });
  const peaks = await scanBlocks({ ...scan, ...halfProgress(0) }, (samples) =>
    runner.run('peak', { samples }),
  );
  const peak = Math.max(0, ...peaks);
  if (peak === 0) return { problems: [], info: { level: 0 } };

  const level = clippingLevel(peak, values.tolerance);
  const detections = await detectInBlocks(
    { ...scan, ...halfProgress(0.5) },
    {
      context: clippingContext,
      detect: (samples) => runner.run('clips', { samples, level, minRun: values.minRun }),
      fields: 2,
      measure: () => ({ level: gainToDb(level) }),
    },
  );
  return { problems: listProblems(mergeDetections(detections), 'clip'), info: { level } };
}

async function findSilentRanges(scan: Scan<SilenceValues>): Promise<DiagnosticScanResult> {
  const { silences, ...measured } = await detectSilences(scan);
  return listRanges(scan, 'silence', silences, measured);
}

async function findSounds(
  scan: Scan<SilenceValues & { readonly padding: number }>,
): Promise<DiagnosticScanResult> {
  const { silences, ...measured } = await detectSilences(scan);
  const padding = Math.round((scan.values.padding * scan.rate) / 1000);
  const sounds = audioRegionMarkers(silences, scan.end - scan.start, padding).map(
    ({ start = 0, duration = 0 }): FrameSpan => [start, start + duration],
  );
  return listRanges(scan, 'audio', sounds, measured);
}

interface MeasuredLevels {
  /** The peak of each window of `win` frames, in dB. */
  readonly levels: Float32Array;
  readonly win: number;
}

/** The silences, in frames from the start of the range. */
async function detectSilences(
  scan: Scan<SilenceValues>,
): Promise<MeasuredLevels & { silences: FrameSpan[] }> {
  const { start, end, rate, values, runner } = scan;
  const win = silenceBlockSize(rate);
  const peaks = new Float32Array(Math.ceil((end - start) / win));
  await scanBlocks(
    scan,
    async (samples, { from }) => {
      const found = await runner.run('peaks', { samples, win });
      found.forEach((peak, i) => {
        const at = (from - start) / win + i;
        peaks[at] = Math.max(peaks[at], peak);
      });
    },
    { size: pieceFrames - (pieceFrames % win) },
  );
  const levels = blockPeaksDb(peaks);
  return { levels, win, silences: findSilences(levels, win, rate, end - start, values) };
}

/** Lists ranges that all channels share, each with its peak level. */
function listRanges(
  { channels, start }: Scan<unknown>,
  kind: 'silence' | 'audio',
  ranges: readonly FrameSpan[],
  { levels, win }: MeasuredLevels,
): DiagnosticScanResult {
  const problems = ranges.map(([from, to], index) => ({
    id: `${kind}${index + 1}`,
    start: start + from,
    end: start + to,
    channels: [...channels.keys()],
    level: levels
      .subarray(Math.floor(from / win), Math.ceil(to / win))
      .reduce((highest, level) => Math.max(highest, level), Number.NEGATIVE_INFINITY),
    kind,
  }));
  return { problems, info: { win } };
}

interface Block {
  readonly channel: number;
  readonly from: number;
  readonly to: number;
}

/**
 * Calls `work` for each block of each channel, and returns the results. Each also gets up to `context` frames of the
 * channel on both sides, even outside the range.
 */
function scanBlocks<Result>(
  { channels, start, end, near, runner, signal, onProgress }: Scan<unknown>,
  work: (samples: Float32Array<ArrayBuffer>, block: Block, first: number) => Promise<Result>,
  { size = pieceFrames, context = 0 } = {},
): Promise<Result[]> {
  const spans = Array.from({ length: Math.ceil((end - start) / size) }, (_, i) => {
    const from = start + i * size;
    return { from, to: Math.min(end, from + size) };
  }).filter(({ from, to }) => !near || near.some((place) => place.start < to && place.end > from));
  const blocks = channels.flatMap((_, channel) => spans.map((span): Block => ({ channel, ...span })));
  const read = (block: Block) => {
    const channel = channels[block.channel];
    const first = Math.max(0, block.from - context);
    const samples = runner.takeArray(Math.min(channel.length, block.to + context) - first);
    channel.read(first, samples);
    return work(samples, block, first);
  };
  return mapConcurrently(runner, blocks, read, { signal, onProgress });
}

interface Detector {
  /** Returns `fields` numbers for each detection, beginning with its start and its length. */
  detect(samples: Float32Array<ArrayBuffer>): Promise<Float32Array>;
  readonly fields: number;
  measure(found: Float32Array): Pick<Detection, 'level' | 'db' | 'core'>;
  readonly context?: number;
}

/**
 * Runs a detector over all blocks. Since blocks overlap, each detection counts only in the block that contains its
 * start.
 */
async function detectInBlocks(
  scan: Scan<unknown>,
  { detect, fields, measure, context = detectContext }: Detector,
): Promise<Detection[]> {
  const detections = await scanBlocks(
    scan,
    async (samples, { channel, from, to }, first) => {
      const found = await detect(samples);
      const inBlock: Detection[] = [];
      for (let i = 0; i < found.length; i += fields) {
        const start = Math.max(scan.start, first + found[i]);
        const end = Math.min(scan.end, first + found[i] + found[i + 1]);
        if (end <= start || start < from || start >= to) continue;
        inBlock.push({ start, end, channel, ...measure(found.subarray(i, i + fields)) });
      }
      return inBlock;
    },
    { context },
  );
  return detections.flat();
}
