import { SampleChannel } from '../../src/audio/samples';
import { AudioEngine } from '../../src/engine/engine';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { decodeFile } from '../../src/files/decode-file';
import { Mp3Encoder } from '../../src/files/formats/mp3-encoder';
import { measureDropouts } from './dropouts';

const sampleRate = 48000;
const minute = 60 * sampleRate;

export interface OpenSpeed {
  seconds: number;
  /** The dropouts in playback during the opening. */
  dropoutMs: number;
}

/** Opens an hour-long MP3 while a file plays. */
export async function run(): Promise<OpenSpeed> {
  const channels = [0, 1].map(() => SampleChannel.fromSamples(new Float32Array(minute).fill(0.1)));
  const engine = new AudioEngine();
  const clips = [makeClip({ channels: 2, length: minute })];
  engine.setGraph({ rate: sampleRate, tracks: [makeTrack({ clips })] }, new Map([['a', channels]]));
  const file = await makeHour();
  await engine.play({ loop: { start: 0, end: minute } });
  let open = true;
  const start = performance.now();
  const opening = decodeFile(file, 'hour.mp3').finally(() => {
    open = false;
  });
  const dropoutMs = await measureDropouts(engine, () => open);
  await opening;
  engine.stop();
  return { seconds: (performance.now() - start) / 1000, dropoutMs };
}

/** Encodes a minute of chords and repeats it sixty times. */
async function makeHour(): Promise<Blob> {
  const encoder = await Mp3Encoder.open({ channels: 2, sampleRate, bitrate: 192 });
  for (const [channel, samples] of encoder.input(minute).entries()) {
    for (let i = 0; i < minute; i++) samples[i] = Math.sin(i * (0.03 + channel / 100)) / 3;
  }
  const parts = [encoder.encode(minute).slice(), encoder.finish().slice()];
  return new Blob(Array.from({ length: 60 }, () => parts).flat());
}
