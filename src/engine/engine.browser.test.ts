import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { AudioEngine, type EngineEvents } from './engine';
import { sourceChunkFrames } from './mix/sources';
import { makeChannel, makeClip, makeTrack } from './mix/test-graph';
import type { MixerCommand } from './threads/mixer-messages';

const rate = 48000;
let engine: AudioEngine;
let posted: Mock;

beforeEach(() => {
  posted = vi.spyOn(MessagePort.prototype, 'postMessage');
  engine = new AudioEngine();
});

afterEach(async () => {
  engine.stop();
  engine.closeInput();
  vi.restoreAllMocks();
});

/** Gives the engine a silent file, by default one of ten minutes. */
function load({ seconds = 600, sampleRate = rate } = {}): void {
  const length = seconds * sampleRate;
  const graph = { rate: sampleRate, tracks: [makeTrack({ clips: [makeClip({ length })] })] };
  engine.setGraph(graph, new Map([['a', [makeChannel(length, () => 0)]]]));
}

/** The commands sent to the mixer since the last call. */
function commands(): MixerCommand[] {
  const sent = posted.mock.calls.map(([command]) => command as MixerCommand);
  posted.mockClear();
  return sent;
}

function indices(type: 'chunk' | 'drop', sent: MixerCommand[]) {
  const found = sent.flatMap((command) => (command.type === type ? [command.index!] : []));
  return found.sort((a, b) => a - b);
}

function next<Name extends keyof EngineEvents>(event: Name): Promise<EngineEvents[Name]> {
  return new Promise((resolve) => engine.once(event, (...args) => resolve(args)));
}

test('supplies the mixer around the playhead and takes back the rest', async () => {
  load();
  await engine.play();
  expect(indices('chunk', commands())).toEqual([0, 1, 2, 3, 4, 5]);
  engine.seek(480_000);
  const sent = commands();
  expect(indices('chunk', sent)).toEqual([13, 14, 15, 16, 17, 18, 19, 20]);
  expect(indices('drop', sent)).toEqual([0, 1, 2, 3, 4, 5]);
  engine.setLoop({ start: 0, end: rate });
  expect(indices('chunk', commands())).toEqual([0, 1, 2, 3, 4, 5]);
  commands();
  // What has played until now is heard a moment longer, since it fades.
  engine.setGraph({ rate, tracks: [] }, new Map());
  expect(commands().map(({ type }) => type)).toEqual(['graph']);
  await expect.poll(() => indices('drop', commands()).length).toBeGreaterThan(0);
});

test('goes on being supplied where a hidden page holds its timers back', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'] });
  load();
  const sent = commands();
  await engine.play({ from: 6 * sourceChunkFrames - 4 * rate - 100 });
  while (!indices('chunk', sent).includes(6)) {
    await next('meters');
    sent.push(...commands());
  }
  vi.useRealTimers();
});

test('plays to the end of its range, and says where that was', async () => {
  load();
  await engine.play({ from: 1000.4, to: 6000 });
  expect(engine.position).toBeGreaterThanOrEqual(1000);
  expect(engine.position).toBeLessThanOrEqual(6000);
  const states: string[] = [];
  engine.on('state', (state) => states.push(state));
  expect(await next('ended')).toEqual([6000]);
  expect(states).toEqual(['stopped']);
  expect(engine.position).toBe(6000);
});

test('is stopped by a stop that comes while the output opens, and joins two plays', async () => {
  load();
  const first = engine.play();
  expect(engine.playing).toBe(true);
  expect(engine.stop()).toBe(0);
  await first;
  expect(engine.playing).toBe(false);
  expect(commands().some(({ type }) => type === 'play')).toBe(false);

  load({ sampleRate: 44100 });
  const plays = [engine.play({ from: 1 }), engine.play({ from: 2 })];
  engine.seek(3);
  await Promise.all(plays);
  const sent = commands();
  expect(sent.filter(({ type }) => type === 'init')).toHaveLength(1);
  expect(sent.filter((command) => command.type === 'play')).toMatchObject([{ from: 3 }]);
  expect(engine.rate).toBe(44100);
});

test('plays again after the system has interrupted the sound', async () => {
  load();
  await engine.play();
  engine.stop();
  const resume = vi.spyOn(AudioContext.prototype, 'resume');
  const state = vi.spyOn(BaseAudioContext.prototype, 'state', 'get').mockReturnValue('interrupted');
  await engine.play();
  expect(resume).toHaveBeenCalled();
  state.mockRestore();
  resume.mockRestore();
});

test.each([
  { says: 'says once that there is nothing to play through', finds: false, asked: 2, told: 1 },
  // Extensions that guard privacy keep it from the page.
  { says: 'plays on where only the list of devices is empty', finds: true, asked: 1, told: 0 },
])('$says', async ({ finds, asked, told }) => {
  const notices: string[] = [];
  engine.on('notice', (message) => notices.push(message));
  load();
  const devices = vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([]);
  const outputs = AudioContext.prototype as AudioContext & { setSinkId(id: string): Promise<void> };
  const find = vi.spyOn(outputs, 'setSinkId');
  if (finds) find.mockResolvedValue();
  else find.mockRejectedValue(new DOMException('', 'NotFoundError'));
  for (const plays of [1, 2]) {
    await engine.play();
    await expect.poll(() => find.mock.results.length).toBe(Math.min(plays, asked));
    // Its answer goes through a few promises.
    await new Promise((resolve) => setTimeout(resolve, 100));
    engine.stop();
  }
  find.mockRestore();
  devices.mockRestore();
  expect(notices).toEqual(Array(told).fill('Nothing can be heard: this device has no sound output.'));
});

test('stops where the device has gone, and plays through a new stream afterwards', async () => {
  load();
  await engine.play();
  const opened = commands().filter(({ type }) => type === 'init');
  const clock = vi.spyOn(BaseAudioContext.prototype, 'currentTime', 'get').mockReturnValue(1);
  expect(await next('notice')).toEqual([expect.stringMatching(/^Nothing can be heard/)]);
  clock.mockRestore();
  expect([engine.playing, opened.length]).toEqual([false, 1]);
  await engine.play();
  expect(commands().filter(({ type }) => type === 'init')).toHaveLength(1);
  await next('meters');
}, 30_000);

test('records on when the device that plays has gone, and then plays through another stream', async () => {
  load();
  const resume = vi.spyOn(AudioContext.prototype, 'resume');
  await engine.openInput();
  const [context] = resume.mock.contexts as AudioContext[];
  resume.mockRestore();
  engine.setRecording(true);
  await next('record-data');
  const told = next('notice');
  // As Chromium halts a stream.
  await context.suspend();
  context.dispatchEvent(new Event('error'));
  expect(await told).toEqual([expect.stringMatching(/^The sound output has gone. The recording goes on/)]);
  await next('record-data');
  engine.setRecording(false);
  engine.closeInput();
  commands();
  await engine.play();
  expect(commands().filter(({ type }) => type === 'init')).toHaveLength(1);
});

test('what runs through a stream whose device has gone runs on when more is to play or to be heard', async () => {
  load();
  const resume = vi.spyOn(AudioContext.prototype, 'resume');
  await engine.openInput();
  engine.setRecording(true);
  const lose = () => (resume.mock.contexts.at(-1) as AudioContext).dispatchEvent(new Event('error'));
  lose();
  await engine.play();
  await next('meters');
  engine.setRecording(false);
  engine.closeInput();

  await engine.play();
  lose();
  await engine.openInput();
  resume.mockRestore();
  await next('meters');
  commands();
  await engine.play();
  expect(commands().filter(({ type }) => type === 'init')).toHaveLength(1);
});

test('says when the chosen device is gone, and plays through another one', async () => {
  const told = next('notice');
  vi.spyOn(console, 'error').mockReturnValue();
  await engine.setSink('unplugged');
  load();
  await engine.play();
  expect(await told).toEqual([expect.stringMatching(/^The chosen output device is not available/)]);
  await next('meters');
});

test('says when the device refuses the rate, and plays nevertheless', async () => {
  const told = next('notice');
  load({ sampleRate: 1000 });
  await engine.play();
  expect(await told).toEqual([expect.stringContaining('not 1000 Hz')]);
  expect(engine.playing).toBe(true);
});

test('records every frame, and keeps recording when another rate is to be played', async () => {
  const blocks: Float32Array[][] = [];
  engine.on('record-data', (channels) => blocks.push(channels));
  load();
  const input = await engine.openInput();
  engine.setRecording(true);
  await next('record-data');

  load({ sampleRate: 44100 });
  await expect(engine.play()).rejects.toThrow('Recording goes on');
  await expect(engine.openInput()).rejects.toThrow('A recording is running');
  expect([engine.playing, engine.input]).toEqual([false, input]);
  await next('record-data');

  engine.setRecording(false);
  await next('record-data');
  const lengths = blocks.map(([samples]) => samples.length);
  expect(lengths.slice(0, -1).every((length) => length === 2048)).toBe(true);
  expect(lengths.at(-1)! % 128).toBe(0);

  const ended = next('input-ended');
  await engine.play();
  await ended;
  expect([engine.input, input.stream.active]).toEqual([null, false]);
});

test('tells which second of the audio clock was audible when a block arrived', async () => {
  load();
  const { src } = await engine.openInput({ exact: true });
  for (const _ of ['twice', 'through one input']) {
    const starts: number[] = [];
    let frames = 0;
    const forget = engine.on('record-data', ([samples], times) => {
      starts.push(times!.audible - frames / engine.inputRate);
      frames += samples.length;
    });
    const { currentTime } = src.context;
    engine.setRecording(true);
    await expect.poll(() => starts.length).toBeGreaterThan(20);
    const ended = next('record-end');
    engine.setRecording(false);
    await ended;
    forget();
    // Twenty blocks take 0.8 seconds. A busy machine receives some of them late.
    for (const start of [starts[0], starts[20]]) expect(Math.abs(start - currentTime)).toBeLessThan(0.5);
  }
});

test('lets go of a device that opens after it was closed again', async () => {
  const opened = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  const opening = engine.openInput();
  engine.closeInput();
  await expect(opening).rejects.toThrow('Cancelled');
  expect((await opened.mock.results[0].value).active).toBe(false);
  opened.mockRestore();
});

test('an iPhone with its silent switch on plays, but never while a microphone is wanted', async () => {
  const said: string[] = [];
  const audioSession = {
    set type(type: string) {
      said.push(type);
    },
  };
  Object.defineProperty(navigator, 'audioSession', { value: audioSession, configurable: true });
  const { mediaDevices } = navigator;
  const ask = mediaDevices.getUserMedia.bind(mediaDevices);
  const asked = vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation((wish) => {
    said.push('microphone');
    return ask(wish);
  });
  load();
  expect(said).toEqual([]);
  await engine.play();
  const opening = engine.openInput();
  await engine.play();
  await opening;
  await engine.play();
  expect(said.splice(0)).toEqual(['playback', 'auto', 'microphone']);

  engine.closeInput();
  await engine.play();
  asked.mockRejectedValueOnce(new DOMException('', 'NotAllowedError'));
  await expect(engine.openInput()).rejects.toThrow();
  await engine.play();
  expect(said).toEqual(['playback', 'auto', 'playback']);
  asked.mockRestore();
  Reflect.deleteProperty(navigator, 'audioSession');
});

test('leaves nothing of an input in memory', async () => {
  posted.mockRestore();
  const node = new WeakRef((await engine.openInput()).node);
  engine.closeInput();
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return node.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
});

test('keeps some input in hand, so that a recording has sound from its first sample on', async () => {
  const device = new AudioContext({ sampleRate: rate });
  const tone = new ConstantSourceNode(device);
  const output = new MediaStreamAudioDestinationNode(device);
  tone.connect(output).channelCount = 1;
  tone.start();
  // Some devices take longer to begin than the output.
  await device.suspend();
  setTimeout(() => device.resume(), 100);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValueOnce(output.stream);
  await engine.openInput();
  engine.setRecording(true);
  const [[samples]] = await next('record-data');
  expect(Math.min(...samples)).toBeCloseTo(1);
  await device.close();
});

test.each([
  { map: [0, 1], levels: [0.25, 0.5] },
  { map: [3, 0], levels: [1, 0.25] },
])('records channels $map of a device that has four, and nothing of the others', async ({ map, levels }) => {
  vi.spyOn(MediaStreamTrack.prototype, 'getSettings').mockReturnValue({ channelCount: 4 });
  vi.spyOn(AudioContext.prototype, 'createMediaStreamSource').mockImplementation(function (
    this: AudioContext,
  ) {
    const device = new ChannelMergerNode(this, { numberOfInputs: 4 });
    for (const [i, offset] of [0.25, 0.5, 0.75, 1].entries()) {
      const microphone = new ConstantSourceNode(this, { offset });
      microphone.connect(device, 0, i);
      microphone.start();
    }
    return device as AudioNode as MediaStreamAudioSourceNode;
  });
  const ask = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  engine.setInputMap(map);
  await engine.openInput();
  engine.setRecording(true);
  const [channels] = await next('record-data');
  expect(channels.map((samples: Float32Array) => samples.at(-1))).toEqual(levels);
  // Firefox mixes what it is not asked for into the others.
  expect(ask.mock.calls[0][0]).toMatchObject({ audio: { channelCount: { ideal: 32 } } });
});
