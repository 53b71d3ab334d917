import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { clampRatio, TimePitchEngine } from './engine';
import { StretchEngine, StretchSettings } from './stretch-engine';
import { VarispeedEngine } from './varispeed-engine';

/** The modes of `tp_new`. All others are for music. */
const speechMode = 1;
const varispeedMode = 2;

const linkedFlag = 1;
const formantsFlag = 2;

/** Returns an engine, or 0 for invalid settings or exhausted memory. */
export function tp_new(
  mode: i32,
  channels: i32,
  rate: f64,
  precision: f64,
  stretch: f64,
  pitch: f64,
  flags: i32,
): usize {
  if (!(rate >= 1 && rate <= 1e6) || channels < 1 || channels > 2 || !openInstance()) return 0;
  if (mode == varispeedMode)
    return closeInstance(new VarispeedEngine(channels, precision, clampRatio(pitch)));
  const settings = new StretchSettings(
    channels,
    <f32>rate,
    <i32>Math.min(2, Math.max(0, Math.round(precision))),
    clampRatio(stretch),
    mode == speechMode,
    (flags & linkedFlag) != 0,
    (flags & formantsFlag) != 0,
  );
  return closeInstance(new StretchEngine(settings, clampRatio(pitch)));
}

export function tp_curve(engine: TimePitchEngine, points: usize, count: i32): void {
  if (count < 2) return;
  openInstance(0, changetype<usize>(engine));
  engine.setCurve(points, count / 2);
  closeInstance(engine);
}

/** Adds input. The channels follow each other. */
export function tp_push(engine: TimePitchEngine, samples: usize, frames: i32): void {
  engine.push(samples, frames);
}

export function tp_available(engine: TimePitchEngine): i32 {
  return engine.available;
}

export function tp_pull(engine: TimePitchEngine, out: usize, maxFrames: i32): i32 {
  return engine.pull(out, maxFrames);
}

/** Ends the input, so that the rest of the output can be pulled. */
export function tp_finish(engine: TimePitchEngine): void {
  engine.finish();
}

export function tp_free(engine: usize): void {
  freeInstance(engine);
}
