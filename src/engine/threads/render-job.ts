import { EffectHost } from '../mix/effect-host';
import { automationFrames } from '../mix/fader';
import { Mixer } from '../mix/mixer';
import type { RenderProtocol } from './render-messages';
import { RenderSupply } from './render-supply';
import type { ThreadJob } from './serve-jobs';
import { transfer } from './thread-protocol';
import { UsedArrays } from './used-arrays';

const blockFrames = 8192;
/** Frames that the page takes at a time. A message costs it more than the samples in it. */
const deliveredFrames = 8 * blockFrames;
/** How many deliveries may wait for a page that is slow to take them. */
const mostUntaken = 8;
/** How long a job works before it hears of a cancellation. */
const turnMs = 50;

/** Arrays of deliveries that the page had no use for, in this job or another one. */
const returned = new UsedArrays(64);

/** One offline render: mixes a graph block by block and delivers it in larger pieces. */
export class RenderJob {
  readonly #request: RenderProtocol['request'];
  readonly #page: ThreadJob<RenderProtocol>;
  readonly #supply: RenderSupply;
  readonly #untaken: Promise<unknown>[] = [];

  constructor(request: RenderProtocol['request'], page: ThreadJob<RenderProtocol>) {
    this.#request = request;
    this.#page = page;
    this.#supply = new RenderSupply(request.graph.tracks, page);
  }

  async run(): Promise<Float32Array<ArrayBuffer>[]> {
    const { graph, start, end, runIn = 0, inBlocks, module } = this.#request;
    const effects = module && EffectHost.start(module, graph.rate ?? 48000, { strict: true });
    const mixer = new Mixer(this.#supply.store, { effects });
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
      // As in playback, pieces end where automation is read, and so may reach beyond the block.
      const inRow = total - at;
      await this.#supply.fetch(frame - latency, frame + frames + automationFrames, end + latency);
      if (performance.now() - turn > turnMs) {
        await new Promise((resolve) => setTimeout(resolve));
        turn = performance.now();
      }
      this.#page.signal.throwIfAborted();

      if (at < 0) {
        mixer.render(frame, frames, early, 0, inRow);
        continue;
      }
      const place = at % partFrames;
      if (place === 0) part = makeArrays(Math.min(partFrames, total - at));
      mixer.render(frame, frames, part, place, inRow);
      if (inBlocks && place + frames === part[0].length) await this.#deliver(at - place, part);

      const done = at + frames;
      if (done - reported <= total / 50 && done < total) continue;
      this.#page.tell({ type: 'progress', done, total });
      reported = done;
    }
    await Promise.all(this.#untaken);
    this.#supply.end();
    const result = inBlocks ? [] : part;
    return transfer(result, result);
  }

  /** Goes on once the page has taken all but a few of the deliveries. */
  async #deliver(at: number, channels: Float32Array<ArrayBuffer>[]): Promise<void> {
    const taken = this.#page.ask(transfer({ type: 'data', at, channels }, channels));
    this.#untaken.push(taken.then((unused = []) => returned.put(...unused.flat())));
    if (this.#untaken.length > mostUntaken) await this.#untaken.shift();
  }
}
