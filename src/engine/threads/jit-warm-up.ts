import type { EffectHost } from '../mix/effect-host';
import type { MixGraph } from '../mix/graph';
import { Mixer } from '../mix/mixer';
import { packGraph } from '../mix/packed-graph';
import { SourceStore } from '../mix/source-store';
import { sourceChunkFrames } from '../mix/sources';

const pieceFrames = 128;
/** The number of pieces to mix per block, and in all. */
const piecesAtOnce = 8;
const maxPieces = 8000;

/**
 * Warms up the JIT compiler: mixes a silent dummy graph before the first play, which would begin with a dropout
 * otherwise.
 */
export class JitWarmUp {
  readonly #mixer: Mixer;
  readonly #outputs = [new Float32Array(pieceFrames), new Float32Array(pieceFrames)];
  #pieces = 0;

  constructor(effects: EffectHost | null) {
    const store = new SourceStore();
    // Optimized code is specialized for the kinds of values that it has seen, so these resemble real sound.
    const channels = Array.from({ length: 2 }, () => new Float32Array(sourceChunkFrames).fill(0.3));
    store.put({ key: 'a', index: 0, channels });
    this.#mixer = new Mixer(store, { effects, metered: true, missing: () => {} });
    this.#mixer.set(packGraph(graph));
  }

  /** Mixes some pieces. Returns whether there is more to do. */
  step(): boolean {
    for (let i = 0; i < piecesAtOnce; i++, this.#pieces++) {
      const frame = (this.#pieces * pieceFrames) % sourceChunkFrames;
      this.#mixer.render(frame, pieceFrames, this.#outputs);
    }
    if (this.#pieces < maxPieces) return true;
    this.#mixer.set({ tracks: [], master: {} });
    return false;
  }
}

const clip = { source: 'a', channels: 2, offset: 0, gain: 0.5, fadeIn: 480, fadeOut: 480 };
const length = sourceChunkFrames / 4;
const envelope = [
  { t: 0, v: 0.5 },
  { t: length, v: 0.7 },
];

const graph: MixGraph = {
  tracks: [
    {
      id: 'a',
      gain: 0.5,
      pan: 0,
      clips: Array.from({ length: 4 }, (_, i) => ({ ...clip, id: `${i}`, start: i * length, length })),
    },
    {
      id: 'b',
      gain: 0.7,
      pan: 0.1,
      volumeEnv: envelope,
      clips: [{ ...clip, id: 'b', start: 100, length: 4 * length, gainEnv: envelope }],
      fx: [{ key: 'a', kind: 1, params: [-1, -1, 1], enabled: true }],
    },
  ],
};
