import { type ChannelMap, isIdentityMap } from '../channel-map';
import type { CaptureReport } from './capture-messages';
import type { TrackCommand } from './track-messages';

/** The block size of the capture. A busy page can't keep up with more messages. */
const minFrames = 2048;

const send = postMessage as (report: CaptureReport, transfer: Transferable[]) => void;
/** The maximum latency of an input, in ms. After an overload, timestamps can be seconds too early for a while. */
const maxLatencyMs = 250;
let shouldRecord = false;
/** The time of the latest command, in ms. */
let lastCommandTime = 0;

addEventListener('message', ({ data }: MessageEvent<TrackCommand>) => {
  if (data.type === 'read') {
    void read(data.readable.getReader(), data.map);
  } else {
    shouldRecord = data.on;
    lastCommandTime = performance.now();
  }
});

/** Reads all of the track, and sends what is to be recorded. */
async function read(reader: ReadableStreamDefaultReader<AudioData>, map: ChannelMap): Promise<void> {
  await skipEarlyBlocks(reader);
  send({ type: 'arrival' }, []);
  let blocks: AudioData[] = [];
  let isRecording = false;
  for (let isOver = false; !isOver; ) {
    const { value: block } = await reader.read();
    isOver = !block;
    isRecording ||= shouldRecord;
    if (!isRecording) {
      block?.close();
      continue;
    }
    if (block) blocks.push(block);
    const isLast = !block || (!shouldRecord && endsAfter(block, lastCommandTime));
    const frames = blocks.reduce((sum, { numberOfFrames }) => sum + numberOfFrames, 0);
    if (frames >= minFrames || (frames > 0 && isLast)) {
      const now = performance.now() - (1000 * frames) / blocks[0].sampleRate;
      const times = { received: performance.timeOrigin + now, latency: now - blocks[0].timestamp / 1000 };
      const channels = joinBlocks(blocks, frames, map);
      send(
        { type: 'data', channels, times },
        channels.map(({ buffer }) => buffer),
      );
      blocks = [];
    }
    if (isLast) send({ type: 'end' }, []);
    isRecording = !isLast;
  }
  close();
}

function endsAfter({ timestamp, duration }: AudioData, time: number): boolean {
  return (timestamp + duration) / 1000 >= time || performance.now() >= time + maxLatencyMs;
}

/**
 * Skips the blocks from before the stream was transferred. In Chromium, timestamps are relative to the time origin of
 * the thread that first had the block: those of the page are in the future here.
 */
async function skipEarlyBlocks(reader: ReadableStreamDefaultReader<AudioData>): Promise<void> {
  const end = performance.now() + maxLatencyMs;
  for (let isEarly = true; isEarly; ) {
    const { value: block } = await reader.read();
    const now = performance.now();
    isEarly = block !== undefined && block.timestamp / 1000 > now && now < end;
    block?.close();
  }
}

/** Joins blocks and closes them. */
function joinBlocks(
  blocks: readonly AudioData[],
  frames: number,
  map: ChannelMap,
): Float32Array<ArrayBuffer>[] {
  const planes = isIdentityMap(map) ? map.slice(0, blocks[0].numberOfChannels) : map;
  const channels = planes.map(() => new Float32Array(frames));
  let start = 0;
  for (const block of blocks) {
    const next = start + block.numberOfFrames;
    planes.forEach((planeIndex, c) => {
      const hasChannel = planeIndex >= 0 && planeIndex < block.numberOfChannels;
      if (hasChannel) block.copyTo(channels[c].subarray(start, next), { planeIndex, format: 'f32-planar' });
    });
    block.close();
    start = next;
  }
  return channels;
}
