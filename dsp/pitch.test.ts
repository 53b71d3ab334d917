import { describe, expect, it } from 'vitest';
import { makeDsp } from '../tests/built-dsp';

const dsp = makeDsp();
const rate = 48000;
const window = 2048;
const frames = 10;

/** Detects the pitch of adjacent frames. */
function track(sound: (i: number) => number): number[] {
  const samples = dsp.copyIn(Float32Array.from({ length: frames * window }, (_, i) => sound(i)));
  const out = dsp.floats(frames);
  dsp.x.pitch_track(samples.ptr, samples.n, rate, window, window, frames, 50, 2000, 0.15, out.ptr);
  const pitches = Array.from(out.view());
  samples.free();
  out.free();
  return pitches;
}

/** A voice-like tone whose fundamental is weaker than its overtones. */
function voice(pitch: number): (i: number) => number {
  return (i) => {
    let sum = 0;
    for (let overtone = 1; overtone * pitch < 8000; overtone++) {
      sum +=
        Math.sin((2 * Math.PI * overtone * pitch * i) / rate + overtone ** 2) /
        (overtone === 1 ? 4 : overtone);
    }
    return 0.2 * sum + 0.002 * Math.sin(i * i);
  };
}

describe('pitch detection', () => {
  it.each([50, 82.4, 110, 196, 440, 987.8, 1975])('detects %f Hz within three cents', (pitch) => {
    const sine = (i: number) => Math.sin((2 * Math.PI * pitch * i) / rate);
    for (const detected of [...track(voice(pitch)), ...track(sine)]) {
      expect(Math.abs(1200 * Math.log2(detected / pitch))).toBeLessThan(3);
    }
  });

  it('detects none in silence, in noise and outside its range', () => {
    const none = new Array(frames).fill(0);
    expect(track(() => 0)).toEqual(none);
    expect(track((i) => Math.sin(i * i * 0.37))).toEqual(none);
    expect(track((i) => Math.sin((2 * Math.PI * 3000 * i) / rate))).toEqual(none);
  });
});
