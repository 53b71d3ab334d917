import { SampleChannel } from '../../src/audio/samples';
import { AudioEngine } from '../../src/engine/engine';
import type { MixGraph } from '../../src/engine/mix/graph';
import type { SourceMap } from '../../src/engine/mix/sources';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { countLost } from './lost';

const rate = 48000;
const mostTurns = 20 * 60;
const clipSeconds = 2;
/** Sessions are open for a moment before anybody plays them. The audio thread makes ready in it. */
const openMs = 4000;

/** Milliseconds of sound that the device had to do without. */
export interface Lost {
  tracks: number;
  /** Of a plain tone that played meanwhile, with nothing of this program: what the machine loses by itself. */
  tone: number;
}

export interface TracksSpeed {
  alone: Lost;
  /** While a fader moves. */
  moving: Lost;
}

/** Plays 64 stereo tracks with 80 clips each, twice 20 s. */
export async function run(): Promise<TracksSpeed> {
  const engine = new AudioEngine();
  const { graph, sources } = makeSession();
  engine.setGraph(graph, sources);
  const tone = startTone();
  await new Promise((resolve) => setTimeout(resolve, openMs));
  const play = async (turn: (turns: number) => void): Promise<Lost> => {
    await engine.play();
    const before = tone.lostSeconds;
    const tracks = await countLost(engine, (turns) => {
      turn(turns);
      return turns < mostTurns;
    });
    engine.stop();
    return { tracks, tone: 1000 * (tone.lostSeconds - before) };
  };
  const moveFader = (turns: number) => {
    const [first, ...others] = graph.tracks;
    const gain = 0.5 + 0.4 * Math.sin(turns / 10);
    engine.setGraph({ ...graph, tracks: [{ ...first, gain }, ...others] }, sources);
  };
  return { alone: await play(() => {}), moving: await play(moveFader) };
}

function startTone(): { readonly lostSeconds: number } {
  const context = new AudioContext({ sampleRate: rate, latencyHint: 'interactive' });
  const { playbackStats } = context as AudioContext & { playbackStats: { underrunDuration: number } };
  const tone = new OscillatorNode(context);
  tone.connect(context.destination);
  tone.start();
  return {
    get lostSeconds() {
      return playbackStats.underrunDuration;
    },
  };
}

function makeSession(): { graph: MixGraph; sources: SourceMap } {
  const sources: SourceMap = new Map();
  const length = clipSeconds * rate;
  const tracks = Array.from({ length: 64 }, (_, t) => {
    const source = `${t}`;
    const tone = (side: number) => (_: unknown, i: number) => Math.sin(i * 0.01 * (t + side)) / 100;
    const channels = [1, 2].map((side) =>
      SampleChannel.fromSamples(Float32Array.from({ length: 4 * length }, tone(side))),
    );
    sources.set(source, channels);
    const clips = Array.from({ length: 80 }, (_, c) => {
      const place = { start: c * length, offset: (c % 4) * length, length };
      return makeClip({ id: `${t} ${c}`, source, channels: 2, ...place, fadeIn: 480, fadeOut: 480 });
    });
    return makeTrack({ id: source, gain: 0.5, clips });
  });
  return { graph: { rate, tracks }, sources };
}
