import { afterEach, expect, test, vi } from 'vitest';
import { audioSpecificConfig } from '../formats/aac';
import { BrowserDecoder } from './browser-packets';
import type { Packet } from './packet-run';

afterEach(() => vi.unstubAllGlobals());

const duration = 1024 / 48000;
const silence = new Uint8Array([0x01, 0x18, 0x20, 0x07]);
const damage = new Uint8Array(4).fill(0xff);

/** Silent AAC packets, damaged from one index up to another. */
function packets(count: number, from: number, to: number): Packet[] {
  return Array.from({ length: count }, (_, i) => ({
    data: i >= from && i < to ? damage : silence,
    timestamp: i * duration,
    duration,
  }));
}

test('replaces a long damaged part by silence after a few attempts', async () => {
  let tries = 0;
  vi.stubGlobal(
    'AudioDecoder',
    class extends AudioDecoder {
      constructor(init: AudioDecoderInit) {
        super(init);
        tries++;
      }
    },
  );
  const description = audioSpecificConfig(48000, 1);
  const decoder = new BrowserDecoder({
    codec: 'mp4a.40.2',
    sampleRate: 48000,
    numberOfChannels: 1,
    description,
  });
  const { blocks, damaged, sampleRate } = await decoder.decode([], packets(940, 300, 900));
  expect([blocks.frames, damaged, sampleRate]).toEqual([940 * 1024, true, 48000]);
  // Bisecting would need more than one decoder for each damaged packet.
  expect(tries).toBeLessThan(300);
});
