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

/** Loads a silent file, by default of ten minutes. */
function loadFile({ seconds = 600, sampleRate = rate } = {}): void {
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

function nextEvent<Name extends keyof EngineEvents>(event: Name): Promise<EngineEvents[Name]> {
  return new Promise((resolve) => engine.once(event, (...args) => resolve(args)));
}

test('sends source audio around the playhead to the mixer, and drops the rest', async () => {
  loadFile();
  await engine.play();
  expect(indices('chunk', commands())).toEqual([0, 1, 2, 3, 4, 5]);
  engine.seek(480_000);
  const sent = commands();
  expect(indices('chunk', sent)).toEqual([13, 14, 15, 16, 17, 18, 19, 20]);
  // Nothing is dropped while a new graph fades in.
  await expect.poll(() => indices('drop', [...sent, ...commands()])).toEqual([0, 1, 2, 3, 4, 5]);
  engine.setLoop({ start: 0, end: rate });
  expect(indices('chunk', commands())).toEqual([0, 1, 2, 3, 4, 5]);
  commands();
  // The audio of the previous graph is still needed for its fade out.
  engine.setGraph({ rate, tracks: [] }, new Map());
  expect(commands().map(({ type }) => type)).toEqual(['graph']);
  await expect.poll(() => indices('drop', commands()).length).toBeGreaterThan(0);
});

test('keeps sending source audio while the timers of a hidden page are throttled', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'] });
  loadFile();
  const sent = commands();
  await engine.play({ from: 6 * sourceChunkFrames - 4 * rate - 100 });
  while (!indices('chunk', sent).includes(6)) {
    await nextEvent('meters');
    sent.push(...commands());
  }
  vi.useRealTimers();
});

test('plays to the end of its range, and reports that frame', async () => {
  loadFile();
  await engine.play({ from: 1000.4, to: 5000 });
  expect(engine.position).toBeGreaterThanOrEqual(1000);
  expect(engine.position).toBeLessThanOrEqual(5000);
  engine.setEnd(6000.4);
  const states: string[] = [];
  engine.on('state', (state) => states.push(state));
  expect(await nextEvent('ended')).toEqual([6000]);
  expect(states).toEqual(['stopped']);
  expect(engine.position).toBe(6000);
});

test('a stop while the output opens cancels playback, and two plays start it once', async () => {
  loadFile();
  const first = engine.play();
  expect(engine.playing).toBe(true);
  expect(engine.stop()).toBe(0);
  await first;
  expect(engine.playing).toBe(false);
  expect(commands().some(({ type }) => type === 'play')).toBe(false);

  loadFile({ sampleRate: 44100 });
  const plays = [engine.play({ from: 1 }), engine.play({ from: 2 })];
  engine.seek(3);
  await Promise.all(plays);
  const sent = commands();
  expect(sent.filter(({ type }) => type === 'init')).toHaveLength(1);
  expect(sent.filter((command) => command.type === 'play')).toMatchObject([{ from: 3 }]);
  expect(engine.rate).toBe(44100);
});

test('resumes the output after an interruption by the system', async () => {
  loadFile();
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
  { title: 'reports a missing output device once', hasDevice: false, probes: 2, reports: 1 },
  // Privacy extensions hide the list of devices from pages.
  {
    title: 'reports no missing output device if only the list of devices is empty',
    hasDevice: true,
    probes: 1,
    reports: 0,
  },
])('$title', async ({ hasDevice, probes, reports }) => {
  const notices: string[] = [];
  engine.on('notice', (message) => notices.push(message));
  loadFile();
  const devices = vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([]);
  const outputs = AudioContext.prototype as AudioContext & { setSinkId(id: string): Promise<void> };
  const find = vi.spyOn(outputs, 'setSinkId');
  if (hasDevice) find.mockResolvedValue();
  else find.mockRejectedValue(new DOMException('', 'NotFoundError'));
  for (const plays of [1, 2]) {
    await engine.play();
    await expect.poll(() => find.mock.results.length).toBe(Math.min(plays, probes));
    // The result passes through a few promises.
    await new Promise((resolve) => setTimeout(resolve, 100));
    engine.stop();
  }
  find.mockRestore();
  devices.mockRestore();
  expect(notices).toEqual(Array(reports).fill('Nothing can be heard: this device has no sound output.'));
});

test('stops if the output device is lost, and opens a new stream for the next playback', async () => {
  loadFile();
  await engine.play();
  const opened = commands().filter(({ type }) => type === 'init');
  const clock = vi.spyOn(BaseAudioContext.prototype, 'currentTime', 'get').mockReturnValue(1);
  expect(await nextEvent('notice')).toEqual([expect.stringMatching(/^Nothing can be heard/)]);
  clock.mockRestore();
  expect([engine.playing, opened.length]).toEqual([false, 1]);
  await engine.play();
  expect(commands().filter(({ type }) => type === 'init')).toHaveLength(1);
  await nextEvent('meters');
}, 30_000);

test('keeps recording if the output device is lost, and then opens a new stream for playback', async () => {
  loadFile();
  const resume = vi.spyOn(AudioContext.prototype, 'resume');
  await engine.openInput();
  const [context] = resume.mock.contexts as AudioContext[];
  resume.mockRestore();
  engine.setRecording(true);
  await nextEvent('record-data');
  const notice = nextEvent('notice');
  // Chromium halts a stream this way.
  await context.suspend();
  context.dispatchEvent(new Event('error'));
  expect(await notice).toEqual([expect.stringMatching(/^The sound output has gone. The recording goes on/)]);
  await nextEvent('record-data');
  engine.setRecording(false);
  engine.closeInput();
  commands();
  await engine.play();
  expect(commands().filter(({ type }) => type === 'init')).toHaveLength(1);
});

test('keeps a stream without its device open while it is used for recording or playback', async () => {
  loadFile();
  const resume = vi.spyOn(AudioContext.prototype, 'resume');
  await engine.openInput();
  engine.setRecording(true);
  const loseDevice = () => (resume.mock.contexts.at(-1) as AudioContext).dispatchEvent(new Event('error'));
  loseDevice();
  await engine.play();
  await nextEvent('meters');
  engine.setRecording(false);
  engine.closeInput();

  await engine.play();
  loseDevice();
  await engine.openInput();
  resume.mockRestore();
  await nextEvent('meters');
  commands();
  await engine.play();
  expect(commands().filter(({ type }) => type === 'init')).toHaveLength(1);
});

test('reports that the chosen device is not available, and plays through the default one', async () => {
  const notice = nextEvent('notice');
  vi.spyOn(console, 'error').mockReturnValue();
  await engine.setSink('unplugged');
  loadFile();
  await engine.play();
  expect(await notice).toEqual([expect.stringMatching(/^The chosen output device is not available/)]);
  await nextEvent('meters');
});

test('reports that the device refuses the sample rate, and plays at another one', async () => {
  const notice = nextEvent('notice');
  loadFile({ sampleRate: 1000 });
  await engine.play();
  expect(await notice).toEqual([expect.stringContaining('not 1000 Hz')]);
  expect(engine.playing).toBe(true);
});

test('records every frame, and rejects playback at another sample rate during a recording', async () => {
  const blocks: Float32Array[][] = [];
  engine.on('record-data', (channels) => blocks.push(channels));
  loadFile();
  const input = await engine.openInput();
  engine.setRecording(true);
  await nextEvent('record-data');

  loadFile({ sampleRate: 44100 });
  await expect(engine.play()).rejects.toThrow('Recording goes on');
  await expect(engine.openInput()).rejects.toThrow('A recording is running');
  expect([engine.playing, engine.input]).toEqual([false, input]);
  await nextEvent('record-data');

  engine.setRecording(false);
  await nextEvent('record-data');
  const lengths = blocks.map(([samples]) => samples.length);
  expect(lengths.slice(0, -1).every((length) => length === 2048)).toBe(true);
  expect(lengths.at(-1)! % 128).toBe(0);

  const ended = nextEvent('input-ended');
  await engine.play();
  await ended;
  expect([engine.input, input.stream.active]).toEqual([null, false]);
});

test('tells which second of the audio clock was audible when a block arrived', async () => {
  loadFile();
  const { src } = await engine.openInput({ exact: true });
  const { context } = src;
  for (const _ of ['twice', 'through one input']) {
    const start = context.currentTime;
    const seconds: number[] = [];
    const leads: number[] = [];
    const unsubscribe = engine.on('record-data', (_, times) => {
      seconds.push(times!.audible);
      leads.push(times!.audible - context.currentTime);
    });
    engine.setRecording(true);
    await expect.poll(() => seconds.length).toBeGreaterThan(20);
    const ended = nextEvent('record-end');
    engine.setRecording(false);
    await ended;
    unsubscribe();
    // A busy machine receives blocks late, and loses some of the input.
    expect(seconds[0]).toBeGreaterThan(start - 0.5);
    expect(seconds[20]).toBeGreaterThan(seconds[0]);
    expect(Math.max(...leads)).toBeLessThan(0.5);
  }
});

test('closes a device that opens after the request was cancelled', async () => {
  const opened = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  const opening = engine.openInput();
  engine.closeInput();
  await expect(opening).rejects.toThrow('Cancelled');
  expect((await opened.mock.results[0].value).active).toBe(false);
  opened.mockRestore();
});

test('ignores the silent switch of an iPhone, except while an input is open or requested', async () => {
  const events: string[] = [];
  const audioSession = {
    set type(type: string) {
      events.push(type);
    },
  };
  Object.defineProperty(navigator, 'audioSession', { value: audioSession, configurable: true });
  const { mediaDevices } = navigator;
  const ask = mediaDevices.getUserMedia.bind(mediaDevices);
  const asked = vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation((constraints) => {
    events.push('microphone');
    return ask(constraints);
  });
  loadFile();
  expect(events).toEqual([]);
  await engine.play();
  const opening = engine.openInput();
  await engine.play();
  await opening;
  await engine.play();
  expect(events.splice(0)).toEqual(['playback', 'auto', 'microphone']);

  engine.closeInput();
  await engine.play();
  asked.mockRejectedValueOnce(new DOMException('', 'NotAllowedError'));
  await expect(engine.openInput()).rejects.toThrow();
  await engine.play();
  expect(events).toEqual(['playback', 'auto', 'playback']);
  asked.mockRestore();
  Reflect.deleteProperty(navigator, 'audioSession');
});

test('a closed input is garbage-collected', async () => {
  posted.mockRestore();
  const node = new WeakRef((await engine.openInput()).node);
  engine.closeInput();
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return node.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
});

test('the jitter buffer is filled before the first sample of a recording', async () => {
  const device = new AudioContext({ sampleRate: rate });
  const tone = new ConstantSourceNode(device);
  const output = new MediaStreamAudioDestinationNode(device);
  tone.connect(output).channelCount = 1;
  tone.start();
  // Some devices start later than the output.
  await device.suspend();
  setTimeout(() => device.resume(), 100);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValueOnce(output.stream);
  await engine.openInput();
  engine.setRecording(true);
  const [[samples]] = await nextEvent('record-data');
  expect(Math.min(...samples)).toBeCloseTo(1);
  await device.close();
});

test.each([
  { map: [0, 1], levels: [0.25, 0.5] },
  { map: [3, 0], levels: [1, 0.25] },
])('only records channels $map of a device with four channels', async ({ map, levels }) => {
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
  const [channels] = await nextEvent('record-data');
  expect(channels.map((samples: Float32Array) => samples.at(-1))).toEqual(levels);
  // Firefox downmixes channels that are not requested into the others.
  expect(ask.mock.calls[0][0]).toMatchObject({ audio: { channelCount: { ideal: 32 } } });
});
