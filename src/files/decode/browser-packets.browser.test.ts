import { afterEach, expect, test, vi } from 'vitest';
import { audioSpecificConfig } from '../formats/aac';
import { latin1Bytes } from '../formats/text';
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

function openDecoder(): BrowserDecoder {
  const description = audioSpecificConfig(48000, 1);
  return new BrowserDecoder({ codec: 'mp4a.40.2', sampleRate: 48000, numberOfChannels: 1, description });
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
  const { blocks, damaged, sampleRate } = await openDecoder().decode([], packets(940, 300, 900));
  expect([blocks.frames, damaged, sampleRate]).toEqual([940 * 1024, true, 48000]);
  // Bisecting would need more than one decoder for each damaged packet.
  expect(tries).toBeLessThan(300);
});

test('the first packet of FAAC, which Chromium skips, is not damage', async () => {
  // A fill element with the name of the encoder, followed by the bits of `silence`, which start within a byte.
  const name = latin1Bytes('libfaac 1.28');
  const data = Uint8Array.from([0xde, 0x04, 0, 0, ...name, 0, 0, 0x02, 0x30, 0x40, 0x0e]);
  const [first, ...others] = packets(9, 0, 0);
  const { blocks, damaged } = await openDecoder().decode([], [{ ...first, data }, ...others]);
  expect([blocks.frames, damaged]).toEqual([9 * 1024, false]);
});
