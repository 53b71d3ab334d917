import { analyzeMusic, type MusicAnalysis } from '../src/session/remix/analysis';
import { planRemix } from '../src/session/remix/plan';
import { analysisOfBeats, renderBand } from '../src/session/remix/test-music';
import { alignSpeech } from '../src/session/speech-align';
import { type BenchEntry, bestOf, bestOfAsync } from './run';

const rate = 48000;

/** Returns music with two beats per second, each with a different timbre. */
function variedBeats(minutes: number): MusicAnalysis {
  const music = analysisOfBeats(120 * minutes);
  const vary = (_: number, i: number) => Math.sin(i * i * 0.37);
  return { ...music, timbre: music.timbre.map(vary), chroma: music.chroma.map(vary) };
}

export const music: BenchEntry[] = [
  {
    name: 'Find the beats of five minutes of stereo music',
    goal: 'under 3 s',
    async run() {
      const beats = Array.from({ length: 600 }, (_, beat) => beat / 2);
      const song = renderBand(beats, rate);
      const read = (from: number, to: number) => [song.subarray(from, to), song.subarray(from, to)];
      const time = await bestOfAsync(3, () => analyzeMusic({ rate, length: song.length, read }));
      return `${(time / 1000).toFixed(2)} s`;
    },
  },
  {
    name: 'Plan a remix of five minutes and of an hour of music',
    goal: 'under 50 ms, and under 2 s',
    run() {
      const [song, hour] = [variedBeats(5), variedBeats(60)];
      const short = bestOf(5, () => planRemix(song, { target: 180 * rate }));
      const long = bestOf(3, () => planRemix(hour, { target: 300 * rate }));
      return `${short.toFixed(0)} ms, and ${(long / 1000).toFixed(2)} s`;
    },
  },
  {
    name: 'Align three minutes of stereo speech',
    goal: 'under 2 s',
    run() {
      const hum = Float32Array.from({ length: 180 * rate }, (_, i) => Math.sin(i / 60) * Math.sin(i / 5000));
      const late = hum.map((_, i) => hum[Math.round(i * 0.97)]);
      return `${(bestOf(3, () => alignSpeech([hum, hum], [late, late], rate)) / 1000).toFixed(2)} s`;
    },
  },
];
