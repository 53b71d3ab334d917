import type { DspExports } from '../dsp-exports';
import { EffectHost } from '../mix/effect-host';
import { Mixer } from '../mix/mixer';
import { SourceStore } from '../mix/source-store';
import { type SourceChunk, sourceChunkFrames, visitChunks } from '../mix/sources';
import type { RenderProtocol } from './render-messages';
import type { ThreadJob } from './serve-jobs';
import { transfer } from './thread-protocol';
import { UsedArrays } from './used-arrays';

const blockFrames = 8192;
/** Frames that the page takes at a time. A message costs it more than the samples in it. */
const deliveredFrames = 8 * blockFrames;
/**
 * How many chunks are asked for at a time, about: a busy page answers once in a while, and then there must be work until
 * it answers again.
 */
const chunksAtOnce = 8;
/** Chunks kept beyond those at hand, so that a short clip that comes again need not ask again. */
const spareChunks = 8;
/** How many deliveries may wait for a page that is slow to take them. */
const mostUntaken = 8;
/** How long a job works before it hears of a cancellation. */
const turnMs = 50;

type Chunk = Pick<SourceChunk, 'key' | 'index'>;

/** Arrays of chunks that have served, in this job or another one. Fresh memory costs more than mixing. */
const spare: SourceChunk['channels'][] = [];
const mostSpare = 64;
/** The same for deliveries that the page had no use for. */
const returned = new UsedArrays(64);

/** One offline render: asks for source audio ahead of its need and delivers the mix piece by piece. */
export class RenderJob {
  readonly #request: RenderProtocol['request'];
  readonly #page: ThreadJob<RenderProtocol>;
  readonly #store = new SourceStore();
  /** The chunks asked for and not dropped, those used last at the end. */
  readonly #held = new Map<string, Chunk>();
  /** Those asked for that have not come yet. */
  readonly #awaited = new Map<string, Promise<void>>();
  readonly #untaken: Promise<unknown>[] = [];
  /** Where on the timeline the chunks end that were asked for, how far ahead that reaches, and how many they are. */
  #asked = Number.NEGATIVE_INFINITY;
  #reach = sourceChunkFrames;
  #ahead = 0;

  constructor(request: RenderProtocol['request'], page: ThreadJob<RenderProtocol>) {
    this.#request = request;
    this.#page = page;
  }

  async run(): Promise<Float32Array<ArrayBuffer>[]> {
    const { graph, start, end, runIn = 0, inBlocks } = this.#request;
    const mixer = new Mixer(this.#store, { effects: this.#startEffects() });
    mixer.set(graph);
    const { channels, latency } = mixer;
    const makeArrays = (frames: number) => Array.from({ length: channels }, () => returned.take(frames));
    const total = end - start;
    const partFrames = inBlocks ? deliveredFrames : total;
    const early = makeArrays(blockFrames);
    let part = makeArrays(0);
    let reported = 0;
    let turn = performance.now();
    // The mix comes late where effects delay it. What comes before is left out.
    for (let at = -latency - runIn, frames = 0; at < total; at += frames) {
      frames = Math.min(blockFrames, at < 0 ? -at : total - at);
      const frame = start + at + latency;
      await this.#fetch(frame - latency, frame + frames, end + latency);
      if (performance.now() - turn > turnMs) {
        await new Promise((resolve) => setTimeout(resolve));
        turn = performance.now();
      }
      this.#page.signal.throwIfAborted();

      if (at < 0) {
        mixer.render(frame, frames, early);
        continue;
      }
      const place = at % partFrames;
      if (place === 0) part = makeArrays(Math.min(partFrames, total - at));
      mixer.render(frame, frames, part, place);
      if (inBlocks && place + frames === part[0].length) await this.#deliver(at - place, part);

      const done = at + frames;
      if (done - reported <= total / 50 && done < total) continue;
      this.#page.tell({ type: 'progress', done, total });
      reported = done;
    }
    await Promise.all(this.#untaken);
    for (const { key, index } of this.#held.values()) this.#drop(key, index);
    const result = inBlocks ? [] : part;
    return transfer(result, result);
  }

  /** Goes on once the page has taken all but a few of the deliveries. */
  async #deliver(at: number, channels: Float32Array<ArrayBuffer>[]): Promise<void> {
    const taken = this.#page.ask(transfer({ type: 'data', at, channels }, channels));
    this.#untaken.push(taken.then((unused = []) => returned.put(...unused.flat())));
    if (this.#untaken.length > mostUntaken) await this.#untaken.shift();
  }

  #startEffects(): EffectHost | null {
    const { module, graph } = this.#request;
    if (!module) return null;
    const { exports } = new WebAssembly.Instance(module, {});
    return new EffectHost(exports as unknown as DspExports, graph.rate ?? 48000, { strict: true });
  }

  /** Waits for the audio between two frames. Asks for what follows in time, up to `end`. */
  async #fetch(from: number, to: number, end: number): Promise<void> {
    if (this.#asked < Math.min(end, to + this.#reach / 2)) {
      const until = Math.min(end, to + this.#reach);
      this.#ahead = this.#ask(Math.max(from, this.#asked), until).size;
      this.#asked = until;
      if (this.#ahead < chunksAtOnce / 2)
        this.#reach = Math.min(2 * this.#reach, chunksAtOnce * sourceChunkFrames);
      else if (this.#ahead > 2 * chunksAtOnce) this.#reach = Math.max(this.#reach / 2, sourceChunkFrames);
    }
    const needed = this.#ask(from, to);
    for (const [name, { key, index }] of this.#held) {
      if (this.#held.size <= needed.size + this.#ahead + spareChunks) break;
      this.#held.delete(name);
      this.#drop(key, index);
    }
    for (const name of needed) await this.#awaited.get(name);
  }

  #drop(key: string, index: number): void {
    const used = this.#store.drop(key, index);
    if (spare.length < mostSpare) spare.push(...used);
  }

  /** Names the chunks that the graph plays between two frames, and asks for those that are not held. */
  #ask(from: number, to: number): Set<string> {
    const names = new Set<string>();
    const missing = new Map<string, Chunk>();
    visitChunks(this.#request.graph.tracks, from, to, (key, index) => {
      const name = `${key}#${index}`;
      names.add(name);
      if (!this.#held.delete(name)) missing.set(name, { key, index });
      this.#held.set(name, { key, index });
    });
    if (missing.size > 0) {
      const loading = this.#load([...missing.values()]);
      for (const name of missing.keys()) this.#awaited.set(name, loading);
    }
    return names;
  }

  async #load(chunks: Chunk[]): Promise<void> {
    const used = spare.splice(-chunks.length);
    const loaded = await this.#page.ask(transfer({ type: 'need', chunks, used }, used.flat()));
    chunks.forEach(({ key, index }, i) => this.#store.put({ key, index, channels: loaded?.[i] ?? [] }));
  }
}
