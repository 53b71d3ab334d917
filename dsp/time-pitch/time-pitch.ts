import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { ratioFrom, TimePitchEngine } from './engine';
import { SpeedEngine } from './speed-engine';
import { StretchEngine, StretchSettings } from './stretch-engine';

/** The ways to change time and pitch, by the numbers that callers give; any other is for music. */
const forSpeech = 1;
const bySpeed = 2;

const linkedFlag = 1;
const formantsFlag = 2;

/** An engine, or 0 for an impossible set-up or exhausted memory. */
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
  if (mode == bySpeed) return closeInstance(new SpeedEngine(channels, precision, ratioFrom(pitch)));
  const settings = new StretchSettings(
    channels,
    <f32>rate,
    <i32>Math.min(2, Math.max(0, Math.round(precision))),
    ratioFrom(stretch),
    mode == forSpeech,
    (flags & linkedFlag) != 0,
    (flags & formantsFlag) != 0,
  );
  return closeInstance(new StretchEngine(settings, ratioFrom(pitch)));
}

export function tp_curve(engine: TimePitchEngine, points: usize, count: i32): void {
  if (count < 2) return;
  openInstance(0, changetype<usize>(engine));
  engine.follow(points, count / 2);
  closeInstance(engine);
}

/** Takes frames in, the channels one after the other. */
export function tp_push(engine: TimePitchEngine, samples: usize, frames: i32): void {
  engine.push(samples, frames);
}

export function tp_available(engine: TimePitchEngine): i32 {
  return engine.available;
}

export function tp_pull(engine: TimePitchEngine, out: usize, most: i32): i32 {
  return engine.pull(out, most);
}

/** No more frames come: the rest can be pulled. */
export function tp_finish(engine: TimePitchEngine): void {
  engine.finish();
}

export function tp_free(engine: usize): void {
  freeInstance(engine);
}
