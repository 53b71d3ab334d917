import type { EffectHost } from './effect-host';
import { automationFrames, automationOffset } from './fader';
import { MasterMixer } from './master-mixer';
import { outputMatrix, sendMatrix } from './mix-matrix';
import { type PackedGraph, type PackedTrack, preRollOfChain } from './packed-graph';
import { panExponent } from './pan';
import { PositionHistory } from './position-history';
import { PreRoll } from './pre-roll';
import { hasSameRouting, type Routing, routeTracks } from './routing';
import type { Samples } from './signal';
import type { SourceStore } from './source-store';
import { makeBuffers } from './sum';
import { type Destination, type MixContext, TrackMixer } from './track-mixer';

export interface MixerOptions {
  /** Absent: effects are left out. */
  effects?: EffectHost | null;
  /** Meters all tracks. Inaudible ones are mixed for that, too. */
  metered?: boolean;
  /** Called when a clip's audio is not in the store, with the source, the frame in it and the frame on the timeline. */
  missing?(source: string, sourceFrame: number, frame: number): void;
}

const emptyGraph: PackedGraph = { tracks: [], master: {} };

/**
 * Mixes a graph, for playback and offline rendering alike, without allocations while it does. The graph can be replaced
 * during playback: unchanged parts keep playing, changes are ramped. The latency of effects is compensated.
 */
export class Mixer {
  /** The latency of the output, in frames. */
  latency = 0;
  /** The number of frames of the latest piece that were mixed ahead. */
  framesAhead = 0;
  readonly #context: MixContext & { panLaw: number };
  readonly #metered: boolean;
  #graph = emptyGraph;
  #routing: Routing = routeTracks(emptyGraph.tracks);
  #tracks = new Map<string, TrackMixer>();
  /** In the order of mixing. Includes removed tracks until they have faded out. */
  #order: readonly TrackMixer[] = [];
  #master: MasterMixer;
  #rampFrames = 0;
  #hasPendingChanges = false;
  #preRolls: PreRoll[] = [];
  /** The piece that was mixed last, and its frames on the timeline. */
  #piece = makeBuffers(2);
  #pieceStart = 0;
  #pieceEnd = 0;

  constructor(store: SourceStore, { effects = null, metered = false, missing }: MixerOptions = {}) {
    this.#context = { store, effects, missing, history: new PositionHistory(), panLaw: 0 };
    this.#metered = metered;
    this.#master = new MasterMixer(2, this.#context);
  }

  /** 2, or 6 for a surround graph. */
  get channels(): number {
    return this.#master.input.channels.length;
  }

  /** The frame at which all clips end. Only the tails of effects follow. */
  set end(frame: number) {
    this.#context.history.end = frame;
  }

  /** By id. */
  get tracks(): ReadonlyMap<string, TrackMixer> {
    return this.#tracks;
  }

  /** Replaces the graph, with ramps of `rampFrames`. 0: at once. */
  set(graph: PackedGraph, rampFrames = 0): void {
    const { tracks, master, surround = false, panLaw } = graph;
    if (surround !== (this.channels === 6)) this.#reset(surround ? 6 : 2);
    const law = panExponent(panLaw);
    const isRerouted = law !== this.#context.panLaw || !hasSameRouting(tracks, this.#graph.tracks);
    this.#context.panLaw = law;
    this.#rampFrames = rampFrames;
    const removed = isRerouted ? this.#updateTracks(tracks) : [];
    const changed = tracks.flatMap((track) => {
      const mixer = this.#tracks.get(track.id);
      return mixer && (isRerouted || mixer.track !== track) ? [{ track, mixer }] : [];
    });
    // A new track becomes audible once its output is valid. Tracks that it replaces stay until then.
    let wait = 0;
    for (const { track, mixer } of changed) {
      const framesUntilValid = mixer.set(track, rampFrames);
      if (mixer.isDisconnected) wait = Math.max(wait, framesUntilValid);
    }
    for (const mixer of removed) mixer.connect([], rampFrames, wait);
    for (const { track, mixer } of changed) {
      mixer.connect(this.#destinationsOf(track, mixer.channels), rampFrames, mixer.isDisconnected ? wait : 0);
    }
    this.#master.set(master, rampFrames);
    this.#graph = graph;
    this.#continueChanges();
  }

  /** Clears all state, for playback from another position. */
  restart(): void {
    for (const preRoll of this.#preRolls) preRoll.free();
    this.#preRolls = [];
    this.framesAhead = 0;
    this.#context.history.clear();
    this.#rampFrames = 0;
    for (const track of this.#order) track.restart();
    this.#master.restart();
    this.#continueChanges();
  }

  /**
   * Finds the effects that need a pre-roll for playback from a frame. Returns the number of frames before it for which
   * `advancePreRolls` has to be called first. The later ones follow during playback.
   */
  preparePreRolls(from: number): number {
    const { store, effects } = this.#context;
    const { master } = this.#graph;
    const chains = this.#order.flatMap((track) => track.chainsWithPreRoll(from, this.#graph));
    if (this.#master.effects && preRollOfChain(master.fx) > 0)
      chains.push({ effects: this.#master.effects, fx: master.fx!, input: { ...this.#graph, master: {} } });
    this.#preRolls = chains.map((chain) => new PreRoll(chain, from, () => new Mixer(store, { effects })));
    return this.#preRolls.reduce((frames, { start }) => Math.max(frames, from - start), 0);
  }

  /** Processes a piece of each pre-roll that is due at a frame. */
  advancePreRolls(frame: number): void {
    for (let i = this.#preRolls.length - 1; i >= 0; i--) {
      if (this.#preRolls[i].advance(frame)) this.#preRolls.splice(i, 1)[0].free();
    }
  }

  /**
   * Mixes the timeline from frame `from` on into `outputs`, beginning at index `at`. Pieces end on the automation grid,
   * which output blocks seldom match, and two short pieces take twice as long as a whole one. So it mixes ahead if at
   * least `contiguous` frames follow on the timeline.
   */
  render(from: number, frames: number, outputs: readonly Samples[], at = 0, contiguous = frames): void {
    for (let done = 0; done < frames; ) {
      const frame = from + done;
      if (this.framesAhead === 0 || frame !== this.#pieceEnd - this.framesAhead) {
        const piece = Math.min(contiguous - done, automationFrames - automationOffset(frame));
        this.#renderPiece(frame, piece);
        const { channels } = this.#master.input;
        for (let c = 0; c < channels.length; c++) this.#piece[c].set(channels[c]);
        this.#pieceStart = frame;
        this.#pieceEnd = frame + piece;
        this.framesAhead = piece;
      }
      const start = frame - this.#pieceStart;
      const count = Math.min(this.framesAhead, frames - done);
      for (let c = 0; c < outputs.length; c++) {
        const mixed = this.#piece[c];
        const output = outputs[c];
        for (let i = 0; i < count; i++) output[at + done + i] = mixed[start + i];
      }
      this.framesAhead -= count;
      done += count;
    }
  }

  #renderPiece(frame: number, frames: number): void {
    if (this.#hasPendingChanges) this.#continueChanges();
    this.advancePreRolls(frame);
    this.#context.history.record(frame, frames, this.latency);
    this.#master.input.clear();
    for (const { input } of this.#order) input.clear();
    for (const track of this.#order) track.render(frame, frames, this.#metered);
    this.#master.render(frame, frames);
  }

  /** Removes all tracks, for another number of channels. */
  #reset(channels: number): void {
    for (const track of this.#order) track.free();
    this.#master.free();
    this.#master = new MasterMixer(channels, this.#context);
    this.#piece = makeBuffers(channels);
    this.framesAhead = 0;
    this.#tracks.clear();
    this.#order = [];
    this.#graph = emptyGraph;
  }

  /** Creates or reuses a mixer for each track, in the order of the routing. Returns those that were removed. */
  #updateTracks(tracks: readonly PackedTrack[]): readonly TrackMixer[] {
    this.#routing = routeTracks(tracks);
    const { order, audible } = this.#routing;
    const before = this.#tracks;
    this.#tracks = new Map();
    for (const track of tracks) {
      // Muted buses stay, since their inputs would feed the master instead.
      if (!this.#metered && !track.bus && !audible.has(track.id)) continue;
      const channels = this.channels === 6 && track.six ? 6 : 2;
      const known = before.get(track.id);
      const isReusable = known?.channels === channels && known.isBus === Boolean(track.bus);
      if (isReusable) before.delete(track.id);
      this.#tracks.set(track.id, isReusable ? known : new TrackMixer(track, channels, this.#context));
    }
    const staying = order.flatMap((id) => this.#tracks.get(id) ?? []);
    const kept = new Set(staying);
    const all = [...this.#order.filter((mixer) => !kept.has(mixer)), ...staying];
    this.#order = [...all.filter((mixer) => !mixer.isBus), ...all.filter((mixer) => mixer.isBus)];
    this.#order.forEach(({ input }, index) => {
      input.order = index;
    });
    return [...before.values()];
  }

  #destinationsOf(track: PackedTrack, channels: number): Destination[] {
    const { outputs, isAudibleAt } = this.#routing;
    const outputBus = outputs.get(track.id);
    const output = this.#tracks.get(outputBus ?? '')?.input ?? this.#master.input;
    const matrix = outputMatrix(track, channels, output.channels.length);
    const destinations: Destination[] = [
      { to: output, matrix: isAudibleAt(track.id, outputBus) ? matrix : [] },
    ];
    for (const send of track.sends ?? []) {
      const bus = this.#tracks.get(send.target);
      if (!bus?.isBus || send.target === track.id) continue;
      const sendGains = sendMatrix(send, channels, bus.channels, this.#context.panLaw);
      destinations.push({
        to: bus.input,
        matrix: isAudibleAt(track.id, send.target) ? sendGains : [],
        preFader: send.pre,
      });
    }
    return destinations;
  }

  /** Continues pending changes, and updates the latency compensation. */
  #continueChanges(): void {
    this.#hasPendingChanges = this.#master.continueChanges();
    for (const track of this.#order) if (track.continueChanges()) this.#hasPendingChanges = true;
    if (this.#order.some(({ isDisconnected }) => isDisconnected)) {
      for (const track of this.#order) if (track.isDisconnected) track.free();
      this.#order = this.#order.filter(({ isDisconnected }) => !isDisconnected);
    }
    this.#master.input.minLatency = 0;
    for (const { input } of this.#order) input.minLatency = 0;
    for (const track of this.#order) track.reportLatency();
    this.latency = this.#master.compensateLatency();
    for (let i = this.#order.length - 1; i >= 0; i--) this.#order[i].compensateLatency(this.#rampFrames);
  }
}
