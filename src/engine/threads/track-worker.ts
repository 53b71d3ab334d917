import { type ChannelMap, isStraight } from '../channel-map';
import type { CaptureReport } from './capture-messages';
import type { TrackCommand } from './track-messages';

/** The block size of the capture. A busy page can't keep up with more messages. */
const minFrames = 2048;

const send = postMessage as (report: CaptureReport, transfer: Transferable[]) => void;
let end = Number.POSITIVE_INFINITY;

addEventListener('message', ({ data }: MessageEvent<TrackCommand>) => {
  if (data.type === 'read') void read(data.readable.getReader(), data.map);
  else end = Math.min(end, performance.now());
});

async function read(reader: ReadableStreamDefaultReader<AudioData>, map: ChannelMap): Promise<void> {
  let blocks: AudioData[] = [];
  for (let isOver = false; !isOver; ) {
    const { value: block } = await reader.read();
    if (block) {
      blocks.push(block);
      // In Chromium, timestamps are relative to the time origin of this worker.
      isOver = (block.timestamp + block.duration) / 1000 >= end;
    } else isOver = true;
    const frames = blocks.reduce((sum, { numberOfFrames }) => sum + numberOfFrames, 0);
    if (frames === 0 || (frames < minFrames && !isOver)) continue;
    const channels = join(blocks, frames, map);
    send(
      { type: 'data', channels },
      channels.map(({ buffer }) => buffer),
    );
    blocks = [];
  }
  send({ type: 'end' }, []);
  close();
}

/** Joins blocks and closes them. */
function join(blocks: readonly AudioData[], frames: number, map: ChannelMap): Float32Array<ArrayBuffer>[] {
  const planes = isStraight(map) ? map.slice(0, blocks[0].numberOfChannels) : map;
  const channels = planes.map(() => new Float32Array(frames));
  let start = 0;
  for (const block of blocks) {
    const next = start + block.numberOfFrames;
    planes.forEach((planeIndex, c) => {
      const isThere = planeIndex >= 0 && planeIndex < block.numberOfChannels;
      if (isThere) block.copyTo(channels[c].subarray(start, next), { planeIndex, format: 'f32-planar' });
    });
    block.close();
    start = next;
  }
  return channels;
}
