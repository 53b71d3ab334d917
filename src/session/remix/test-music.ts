import { type MusicAnalysis, timbreSize } from './analysis';
import { pitchClasses } from './frame-features';

/** An analysis of beats with equal lengths. Beats with the same number in `sounds` have the same features. */
export function analysisOfBeats(
  count: number,
  sounds: readonly number[] = [],
  length = 24000,
): MusicAnalysis {
  const timbre = new Float32Array(count * timbreSize);
  const chroma = new Float32Array(count * pitchClasses);
  for (let beat = 0; beat < count; beat++) {
    const sound = sounds[beat] ?? 0;
    timbre[beat * timbreSize + (sound % timbreSize)] = 3;
    chroma[beat * pitchClasses + (sound % pitchClasses)] = 1;
  }
  const beats = Int32Array.from({ length: count }, (_, beat) => beat * length);
  return { rate: 48000, length: count * length, bpm: 120, period: length, beats, timbre, chroma };
}

/**
 * Renders drums, bass and chords for beats at these times in seconds: kick and snare in turn, hi-hats on all eighths,
 * and a new chord in each bar.
 */
export function renderBand(beats: readonly number[], rate: number): Float32Array<ArrayBuffer> {
  const song = new Float32Array(Math.round((beats.at(-1)! + 0.5) * rate));
  const random = makeRandom();
  const strike = (seconds: number, length: number, sound: (t: number) => number) => {
    const start = Math.round(seconds * rate);
    for (let i = 0; i < length * rate && start + i < song.length; i++) song[start + i] += sound(i / rate);
  };
  const noise = (level: number, decay: number) => (t: number) =>
    level * Math.exp(-t / decay) * (2 * random() - 1);
  beats.forEach((beat, i) => {
    const length = (beats[i + 1] ?? beat + 0.5) - beat;
    const root = [110, 87.3, 130.8, 98][Math.floor(i / 4) % 4];
    if (i % 2 === 0) {
      strike(
        beat,
        0.2,
        (t) => 0.6 * Math.exp(-t / 0.06) * Math.sin(2 * Math.PI * (50 * t + 3 * (1 - Math.exp(-30 * t)))),
      );
    } else strike(beat, 0.15, noise(0.3, 0.04));
    strike(beat, 0.05, noise(0.08, 0.01));
    strike(beat + length / 2, 0.05, noise(0.08, 0.01));
    for (const [partial, level] of [
      [0.5, 0.2],
      [2, 0.05],
      [2.5, 0.05],
      [3, 0.05],
    ]) {
      strike(beat, length, (t) => level * Math.exp(-2 * t) * Math.sin(2 * Math.PI * root * partial * t));
    }
  });
  return song;
}

/** A deterministic random generator. */
function makeRandom(): () => number {
  let state = 1;
  return () => {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    return state / 2 ** 32;
  };
}
