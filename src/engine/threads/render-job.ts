import type { DspExports } from '../dsp-exports';
import { EffectHost } from '../mix/effect-host';
import { Mixer } from '../mix/mixer';
import { SourceStore } from '../mix/source-store';
import { sourceChunkFrames, visitChunks } from '../mix/sources';
import type { RenderProtocol } from './render-messages';
import type { ThreadJob } from './serve-jobs';
import { transfer } from './thread-protocol';

const blockFrames = 8192;
/** Chunks kept beyond those of the block at hand, so that a short clip that comes again need not ask again. */
const spareChunks = 8;
/** How long a job works before it lets a cancellation, or another job, have its turn. */
const turnMs = 50;

/** One offline render: asks for source audio as it needs it and delivers the mix block by block. */
export class RenderJob {
  readonly #request: RenderProtocol['request'];
  readonly #page: ThreadJob<RenderProtocol>;
  readonly #store = new SourceStore();
  /** The chunks asked for and not dropped, those used last at the end. */
  readonly #held = new Map<string, { key: string; index: number }>();
  /** Those asked for that have not come yet. */
  readonly #awaited = new Map<string, Promise<void>>();
  /** Arrays of blocks and of chunks that have served. Fresh memory costs more than mixing. */
  readonly #usedBlocks: Float32Array<ArrayBuffer>[][] = [];
  readonly #usedChunks: Float32Array<ArrayBuffer>[][] = [];

  constructor(request: RenderProtocol['request'], page: ThreadJob<RenderProtocol>) {
    this.#request = request;
    this.#page = page;
  }

  async run(): Promise<void> {
    const { graph, start, end } = this.#request;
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
      this.#page.signal.throwIfAborted();

      const channels = this.#takeBlock(mixer.channels, frames);
      mixer.render(start + at, frames, channels);
      void this.#deliver(at, channels);

      const done = at + frames;
      if (done - reported <= total / 50 && done < total) continue;
      this.#page.tell({ type: 'progress', done, total });
      reported = done;
    }
  }

  async #deliver(at: number, channels: Float32Array<ArrayBuffer>[]): Promise<void> {
    const used = await this.#page.ask(transfer({ type: 'data', at, channels }, channels));
    if (used) this.#usedBlocks.push(used);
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
    for (const name of needed) await this.#awaited.get(name);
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
      this.#awaited.set(name, this.#load(key, index));
    });
    return names;
  }

  async #load(key: string, index: number): Promise<void> {
    const used = this.#usedChunks.pop();
    const channels = await this.#page.ask(transfer({ type: 'need', key, index, used }, used ?? []));
    this.#store.put({ key, index, channels: channels ?? [] });
    this.#awaited.delete(nameOf(key, index));
  }
}

function nameOf(key: string, index: number): string {
  return `${key}#${index}`;
}
