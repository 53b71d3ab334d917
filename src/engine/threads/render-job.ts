import { EffectHost } from '../mix/effect-host';
import { automationFrames } from '../mix/fader';
import { Mixer } from '../mix/mixer';
import { ArrayPool } from './array-pool';
import type { RenderProtocol } from './render-messages';
import type { ThreadJob } from './serve-jobs';
import { SourcePrefetcher } from './source-prefetcher';
import { transfer } from './thread-protocol';

const blockFrames = 8192;
/** The length of a message to the page. A message costs it more than the samples in it. */
const messageFrames = 8 * blockFrames;
/** The number of messages that may be unanswered before rendering waits (backpressure). */
const maxUnanswered = 8;
/** The time after which a job yields to the event loop, so that it can be cancelled. */
const yieldAfterMs = 50;

/** Arrays that the page has returned, for reuse by all jobs. */
const arrayPool = new ArrayPool(64);

/** An offline render: mixes a graph in blocks, and sends them to the page in larger pieces. */
export class RenderJob {
  readonly #request: RenderProtocol['request'];
  readonly #page: ThreadJob<RenderProtocol>;
  readonly #prefetcher: SourcePrefetcher;
  readonly #unanswered: Promise<unknown>[] = [];
  #lastYield = performance.now();

  constructor(request: RenderProtocol['request'], page: ThreadJob<RenderProtocol>) {
    this.#request = request;
    this.#page = page;
    this.#prefetcher = new SourcePrefetcher(request.graph, page);
  }

  async run(): Promise<Float32Array<ArrayBuffer>[]> {
    const { graph, start, end, preRoll = 0, inBlocks, module } = this.#request;
    const effects = module && EffectHost.start(module, graph.rate ?? 48000, { strict: true });
    const mixer = new Mixer(this.#prefetcher.store, { effects });
    mixer.set(graph);
    const { channels, latency } = mixer;
    await this.#processPreRolls(mixer, start - preRoll);
    const makeArrays = (frames: number) => Array.from({ length: channels }, () => arrayPool.take(frames));
    const total = end - start;
    const partFrames = inBlocks ? messageFrames : total;
    const discarded = makeArrays(blockFrames);
    let part = makeArrays(0);
    let reported = 0;
    // Frames before the start are pre-roll and the latency of the effects, and are discarded.
    for (let at = -latency - preRoll, frames = 0; at < total; at += frames) {
      frames = Math.min(blockFrames, at < 0 ? -at : total - at);
      const frame = start + at + latency;
      // The mixer works in pieces on the automation grid, which may reach beyond the block.
      const contiguous = total - at;
      await this.#prefetcher.fetch(frame - latency, frame + frames + automationFrames, end + latency);
      await this.#yield();
      if (at < 0) {
        mixer.render(frame, frames, discarded, 0, contiguous);
        continue;
      }
      const partOffset = at % partFrames;
      if (partOffset === 0) part = makeArrays(Math.min(partFrames, total - at));
      mixer.render(frame, frames, part, partOffset, contiguous);
      if (inBlocks && partOffset + frames === part[0].length) await this.#send(at - partOffset, part);

      const done = at + frames;
      if (done - reported <= total / 50 && done < total) continue;
      this.#page.tell({ type: 'progress', done, total });
      reported = done;
    }
    await Promise.all(this.#unanswered);
    this.#prefetcher.free();
    const result = inBlocks ? [] : part;
    return transfer(result, result);
  }

  /** Processes the pre-rolls of effects whose sound begins at once. */
  async #processPreRolls(mixer: Mixer, from: number): Promise<void> {
    let remaining = mixer.preparePreRolls(from);
    if (remaining > 0) await this.#prefetcher.fetch(from, from + automationFrames, from);
    for (; remaining > 0; remaining -= automationFrames) {
      mixer.advancePreRolls(from - remaining);
      await this.#yield();
    }
  }

  /** Yields to the event loop from time to time, so that the job can be cancelled. */
  async #yield(): Promise<void> {
    if (performance.now() - this.#lastYield > yieldAfterMs) {
      await new Promise((resolve) => setTimeout(resolve));
      this.#lastYield = performance.now();
    }
    this.#page.signal.throwIfAborted();
  }

  /** Sends rendered audio. Waits while too many messages are unanswered. */
  async #send(at: number, channels: Float32Array<ArrayBuffer>[]): Promise<void> {
    const answer = this.#page.ask(transfer({ type: 'data', at, channels }, channels));
    this.#unanswered.push(answer.then((unused = []) => arrayPool.put(...unused.flat())));
    if (this.#unanswered.length > maxUnanswered) await this.#unanswered.shift();
  }
}
