import { expect, test } from 'vitest';
import { compileDspModule } from '../dsp';
import type { MixGraph } from '../mix/graph';
import { GraphSender } from '../mix/graph-changes';
import { copyChunk } from '../mix/sources';
import { makeChannel, makeClip, makeTrack } from '../mix/test-graph';
import { renderGraph } from '../offline';
import { type MixerCommand, type MixerReport, mixerName } from './mixer-messages';
import mixerUrl from './mixer-processor?worker&url';

const rate = 48000;

/** Plays through the mixer on a real audio thread, faster than in real time. */
async function playThrough(commands: MixerCommand[], frames: number) {
  const context = new OfflineAudioContext(2, frames, rate);
  await context.audioWorklet.addModule(mixerUrl);
  const mixer = new AudioWorkletNode(context, mixerName, { numberOfInputs: 0, outputChannelCount: [2] });
  mixer.connect(context.destination);
  const reports: MixerReport[] = [];
  // The report on the last command shows that all have arrived.
  const ready = new Promise<void>((resolve) => {
    mixer.port.onmessage = ({ data }: MessageEvent<MixerReport>) => {
      reports.push(data);
      if (data.type === 'pos') resolve();
    };
  });
  const suspended = context.suspend(0).then(async () => {
    for (const command of commands) mixer.port.postMessage(command);
    await ready;
    await context.resume();
  });
  const buffer = await context.startRendering();
  await suspended;
  return { channels: [0, 1].map((channel) => buffer.getChannelData(channel)), reports };
}

/** Frame `i` of the source is `i / 2048` on the left and its negative on the right. */
const length = 100_000;
const source = [1, -1].map((sign) => makeChannel(length, (frame) => (sign * frame) / 2048));
const clip = makeClip({ channels: 2, length });

function load(graph: MixGraph, module: WebAssembly.Module | null = null): MixerCommand[] {
  const chunks = [0, 1, 2, 3].map(
    (index): MixerCommand => ({ type: 'chunk', ...copyChunk('a', source, index) }),
  );
  return [{ type: 'init', module }, { type: 'graph', ...new GraphSender().diff(graph) }, ...chunks];
}

test('loops sample-accurately on the audio thread', async () => {
  const graph = { tracks: [makeTrack({ clips: [clip] })] };
  const play: MixerCommand = { type: 'play', from: 1050, to: null, loop: { start: 1000, end: 1100 } };
  const { channels } = await playThrough([...load(graph), play], 128);
  const frames = Array.from({ length: 128 }, (_, i) => (i < 50 ? 1050 + i : 950 + i));
  expect([...channels[0]]).toEqual(frames.map((frame) => frame / 2048));
});

test('playback and offline rendering give the same samples', async () => {
  const module = await compileDspModule();
  const fx = [{ key: 'fx', kind: 1, params: [-6, 3, 0], enabled: true, mix: 0.7 }];
  const graph: MixGraph = {
    rate,
    panLaw: { mode: 'equalPower', centerDb: -4.5 },
    tracks: [
      {
        id: 'a',
        gain: 0.01,
        pan: 0.2,
        volumeEnv: [
          { t: 5000, v: 1 },
          { t: 20_000, v: 0.1 },
        ],
        panEnv: [
          { t: 0, v: -1 },
          { t: 30_000, v: 1 },
        ],
        sends: [{ target: 'bus', gain: 0.5, pan: -0.5 }],
        clips: [
          { ...clip, length: 30_000, fadeIn: 9000, fadeInCurve: 0.5 },
          {
            ...clip,
            id: 'b',
            start: 20_123,
            offset: 40_000,
            length: 9999,
            fadeOut: 5000,
            fadeOutCurve: 2,
            fx,
          },
        ],
        fx: [{ ...fx[0], key: 'track' }],
      },
      { id: 'bus', bus: true, gain: 1, pan: 0, clips: [] },
    ],
    master: {
      gain: 0.9,
      volumeEnv: [
        { t: 10_000, v: 1 },
        { t: 39_000, v: 0 },
      ],
    },
  };
  const frames = 128 * 300;
  const play: MixerCommand = { type: 'play', from: 1050, to: null, loop: null };
  const live = await playThrough([...load(graph, module), play], frames);
  const offline = await renderGraph(graph, new Map([['a', source]]), { start: 1050, end: 1050 + frames });
  expect(Math.max(...offline[0].subarray(0, 30_000))).toBeGreaterThan(0.01);
  expect(live.channels).toEqual(offline);
});
