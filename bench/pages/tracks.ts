import { SampleChannel } from '../../src/audio/samples';
import { AudioEngine } from '../../src/engine/engine';
import type { MixGraph } from '../../src/engine/mix/graph';
import type { SourceMap } from '../../src/engine/mix/sources';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { measureDropouts } from './dropouts';

const rate = 48000;
const maxTicks = 20 * 60;
const clipSeconds = 2;
/** A pause before playback, as in real use, in which the audio thread prepares the session. */
const settlingMs = 4000;

/** The dropouts in milliseconds. */
export interface Dropouts {
  tracks: number;
  /**
   * Dropouts of a tone that the browser plays at the same time without this program, as a reference for the machine.
   */
  tone: number;
}

export interface TracksSpeed {
  alone: Dropouts;
  /** Dropouts while a fader moves. */
  moving: Dropouts;
}

/** Plays 64 stereo tracks with 80 clips each for 20 s, twice. */
export async function run(): Promise<TracksSpeed> {
  const engine = new AudioEngine();
  const { graph, sources } = makeSession();
  engine.setGraph(graph, sources);
  const tone = startTone();
  await new Promise((resolve) => setTimeout(resolve, settlingMs));
  const play = async (onTick: (tick: number) => void): Promise<Dropouts> => {
    await engine.play();
    const before = tone.dropoutSeconds;
    const tracks = await measureDropouts(engine, (tick) => {
      onTick(tick);
      return tick < maxTicks;
    });
    engine.stop();
    return { tracks, tone: 1000 * (tone.dropoutSeconds - before) };
  };
  const moveFader = (tick: number) => {
    const [first, ...others] = graph.tracks;
    const gain = 0.5 + 0.4 * Math.sin(tick / 10);
    engine.setGraph({ ...graph, tracks: [{ ...first, gain }, ...others] }, sources);
  };
  return { alone: await play(() => {}), moving: await play(moveFader) };
}

function startTone(): { readonly dropoutSeconds: number } {
  const context = new AudioContext({ sampleRate: rate, latencyHint: 'interactive' });
  const { playbackStats } = context as AudioContext & { playbackStats: { underrunDuration: number } };
  const tone = new OscillatorNode(context);
  tone.connect(context.destination);
  tone.start();
  return {
    get dropoutSeconds() {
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
