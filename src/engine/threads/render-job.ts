import type { DspExports } from '../dsp-exports';
import { EffectHost } from '../mix/effect-host';
import { Mixer } from '../mix/mixer';
import { SourceStore } from '../mix/source-store';
import { type SourceChunk, sourceChunkFrames, visitChunks } from '../mix/sources';
import type { RenderCommand, RenderReport } from './render-messages';

const blockFrames = 8192;
/** Chunks kept beyond those of the block at hand, so that a short clip that comes again need not ask again. */
const spareChunks = 8;
/** How long a job works before it lets a cancellation, or another job, have its turn. */
const turnMs = 50;

export type RenderRequest = Extract<RenderCommand, { type: 'render' }>;

/** One offline render: asks for source audio as it needs it and delivers the mix block by block. */
export class RenderJob {
  readonly #request: RenderRequest;
  readonly #post: (report: RenderReport, transfer?: Transferable[]) => void;
  readonly #store = new SourceStore();
  /** The chunks asked for and not dropped, those used last at the end. */
  readonly #held = new Map<string, { key: string; index: number }>();
  readonly #awaited = new Set<string>();
  /** Arrays of blocks and of chunks that have served. Fresh memory costs more than mixing. */
  readonly #usedBlocks: Float32Array<ArrayBuffer>[][] = [];
  readonly #usedChunks: Float32Array<ArrayBuffer>[][] = [];
  #supplied = () => {};
  #cancelled = false;

  constructor(request: RenderRequest, post: (report: RenderReport, transfer?: Transferable[]) => void) {
    this.#request = request;
    this.#post = post;
  }

  cancel(): void {
    this.#cancelled = true;
  }

  put(chunk: SourceChunk): void {
    this.#store.put(chunk);
    this.#awaited.delete(nameOf(chunk.key, chunk.index));
    this.#supplied();
  }

  /** Takes back the arrays of a block that has been copied. */
  reuse(channels: Float32Array<ArrayBuffer>[]): void {
    this.#usedBlocks.push(channels);
  }

  async run(): Promise<void> {
    const { id, graph, start, end } = this.#request;
    const mixer = new Mixer(graph, this.#store, { makeChain: this.#startEffects()?.makeChain });
    const total = end - start;
    let reported = 0;
    let turn = performance.now();
    for (let at = 0; at < total; at += blockFrames) {
      const frames = Math.min(blockFrames, total - at);
      await this.#fetch(start + at, start + at + frames);
      if (performance.now() - turn > turnMs) {
        await new Promise((resolve) => setTimeout(resolve));
        turn = performance.now();
      }
      if (this.#cancelled) throw new Error('cancelled');

      const channels = this.#takeBlock(mixer.channels, frames);
      mixer.render(start + at, frames, channels);
      this.#post(
        { type: 'data', id, at, channels },
        channels.map((samples) => samples.buffer),
      );

      const done = at + frames;
      if (done - reported <= total / 50 && done < total) continue;
      this.#post({ type: 'progress', id, done, total });
      reported = done;
    }
    this.#post({ type: 'done', id });
  }

  #takeBlock(channels: number, frames: number): Float32Array<ArrayBuffer>[] {
    const used = frames === blockFrames ? this.#usedBlocks.pop() : undefined;
    return used ?? Array.from({ length: channels }, () => new Float32Array(frames));
  }

  #startEffects(): EffectHost | null {
    const { module, graph } = this.#request;
    if (!module) return null;
    const { exports } = new WebAssembly.Instance(module, {});
    return new EffectHost(exports as unknown as DspExports, graph.rate ?? 48000, { strict: true });
  }

  /** Waits for the audio between two frames, and asks for what follows so that it is there in time. */
  async #fetch(from: number, to: number): Promise<void> {
    const needed = this.#ask(from, to);
    const next = this.#ask(to, Math.min(to + sourceChunkFrames, this.#request.end));
    for (const [name, { key, index }] of this.#held) {
      if (this.#held.size <= needed.size + next.size + spareChunks) break;
      this.#held.delete(name);
      const chunk = this.#store.get(key, index);
      if (chunk) this.#usedChunks.push(chunk);
      this.#store.drop(key, index);
    }
    while ([...needed].some((name) => this.#awaited.has(name)))
      await new Promise<void>((resolve) => (this.#supplied = resolve));
  }

  /** Names the chunks that the graph plays between two frames, and asks for those that are not held. */
  #ask(from: number, to: number): Set<string> {
    const names = new Set<string>();
    visitChunks(this.#request.graph, from, to, (key, index) => {
      const name = nameOf(key, index);
      names.add(name);
      const held = this.#held.delete(name);
      this.#held.set(name, { key, index });
      if (held) return;
      this.#awaited.add(name);
      const used = this.#usedChunks.pop();
      this.#post(
        { type: 'need', id: this.#request.id, key, index, used },
        used?.map((samples) => samples.buffer),
      );
    });
    return names;
  }
}

function nameOf(key: string, index: number): string {
  return `${key}#${index}`;
}
