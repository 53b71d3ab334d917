import type { App } from '../../core/app';
import { UserError } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import { type DerivedStretch, isEditedRender, type PoolSource } from '../../session/pool';
import type { Clip, ClipStretch } from '../../session/records';
import { unremixClips } from '../../session/remix/edits';
import { isRemixed } from '../../session/remix/settings';
import { type StretchPatch, stretchClips } from '../../session/stretch/edits';
import { linearResample } from '../../session/stretch/placeholder';
import { derivedStretchKey, isStretchActive, stretchSettings } from '../../session/stretch/settings';
import { RenderQueue } from './render-queue';
import { renderStretch, stretchedLength } from './render-stretch';

const stretchers = new WeakMap<SessionDocument, ClipStretcher>();

/** The session's own, made when it is first needed. */
export function clipStretcher(app: App, session: SessionDocument): ClipStretcher {
  return stretchers.get(session) ?? new ClipStretcher(app, session);
}

/**
 * Changes the length and the pitch of clips. Each stretch of a source is a source of its own that clips play: at first
 * a placeholder of the right length, and what the queue renders as soon as that is there.
 */
export class ClipStretcher {
  readonly #app: App;
  readonly #session: SessionDocument;
  readonly #queue: RenderQueue;
  /** Edited stretches whose original has changed since. The user was told that they stay. */
  readonly #kept = new Set<string>();

  constructor(app: App, session: SessionDocument, render = renderStretch) {
    this.#app = app;
    this.#session = session;
    this.#queue = new RenderQueue(app, session, ({ original, source, ...options }) =>
      render(original.channels, session.sampleRate, source.derived as DerivedStretch, options),
    );
    stretchers.set(session, this);
    session.renders = this.#queue;
    session.on('close', () => this.#queue.cancel());
  }

  /** Changes how clips are stretched, as a step. A clip is either remixed or stretched. */
  apply(
    label: string,
    ids: Iterable<string>,
    change: StretchPatch | ((clip: Clip) => StretchPatch),
  ): boolean {
    const patch = typeof change === 'function' ? change : () => change;
    const { state } = this.#session;
    const listed = new Set(ids);
    const remixed = state.clips.filter((clip) => listed.has(clip.id) && isRemixed(clip));
    const staying = remixed.filter((clip) => clip.locked || (patch(clip).mode ?? 'off') === 'off');
    for (const { id } of staying) listed.delete(id);
    const plain = unremixClips(
      state,
      remixed.filter((clip) => !staying.includes(clip)).map(({ id }) => id),
    );
    const stretched = stretchClips(plain, listed, patch, (id, settings) => this.derived(id, settings));
    if (stretched === state) return false;
    this.#session.apply(label, stretched);
    if (plain !== state) this.#app.setStatus('Remix turned off: a clip is either remixed or stretched');
    return true;
  }

  /** The id of the source that holds this stretch. It is made where there is none yet. */
  derived(sourceId: string, settings: ClipStretch, key = derivedStretchKey(sourceId, settings)): string {
    const known = this.#session.pool.get(key);
    if (known && known.channels.length > 0 && !known.failed) return key;
    const original = this.#session.pool.get(sourceId);
    if (!original || original.channels.length === 0) {
      throw new UserError('This clip’s media is offline, so it cannot be stretched.');
    }
    this.#session.addSource({
      id: key,
      name: `${original.name || 'Audio'} (${describe(settings)})`,
      channels: this.#makePlaceholder(original, settings),
      pending: true,
      derived: recipe(original, settings),
    });
    this.#queue.add(key);
    return key;
  }

  /**
   * Has every stretched clip play its original as that is now. A stretch that came with a stored session counts as made
   * from what came with it; one whose audio is missing is made anew.
   */
  sync(): void {
    for (const clip of this.#session.state.clips) {
      const settings = stretchSettings(clip);
      if (isStretchActive(settings)) this.#follow(clip, settings);
    }
  }

  #follow({ sourceId: key }: Clip, settings: ClipStretch): void {
    const { pool } = this.#session;
    const original = pool.get(settings.sourceId);
    const source = pool.get(key);
    if (!original || original.channels.length === 0 || original === source) return;
    const derived = recipe(original, settings);
    if (!source) this.derived(original.id, settings, key);
    else if (source.channels.length === 0) {
      pool.markRenderPending(key, derived, this.#makePlaceholder(original, settings));
    } else if (!source.derived) pool.setDerivation(key, derived);
    else if (isEditedRender(source)) this.#keepEdited(source, original);
    else if (source.derived.fromRef !== original.channels) {
      this.#kept.delete(key);
      pool.markRenderPending(key, derived);
    }
    if (pool.get(key)?.pending) this.#queue.add(key);
  }

  #keepEdited(source: PoolSource, original: PoolSource): void {
    const { id, pending, derived } = source;
    if (pending) this.#session.pool.keepEditedRender(id);
    else if (derived!.fromRef !== original.channels && !this.#kept.has(id)) {
      this.#kept.add(id);
      this.#app.notify(keptEditText(source, original));
    }
  }

  /** The same stretch in the other quality where there is one, else something of the right length. */
  #makePlaceholder(original: PoolSource, settings: ClipStretch): PoolSource['channels'] {
    const { channels, id } = original;
    const length = stretchedLength(channels, settings.ratio);
    const mode = settings.mode === 'rendered' ? 'realtime' : 'rendered';
    const other = this.#session.pool.get(derivedStretchKey(id, { ...settings, mode }));
    if (other?.channels[0]?.length === length) return other.channels;
    if (Math.abs(settings.ratio - 1) < 1e-6) return channels;
    return channels.map((channel) => linearResample(channel, length));
  }
}

/** Tells why a render does not follow its original. */
export function keptEditText({ name }: PoolSource, original: PoolSource): string {
  return `"${original.name || 'Audio'}" was changed. "${name}" stays as it was edited.`;
}

function recipe({ id, channels }: PoolSource, settings: ClipStretch): DerivedStretch {
  const { mode, ratio, semitones, formants } = settings;
  return { from: id, fromRef: channels, mode, ratio, semitones, formants };
}

function describe({ ratio, semitones }: ClipStretch): string {
  const pitch = semitones === 0 ? '' : ` ${semitones > 0 ? '+' : ''}${semitones} st`;
  return `${Math.round(1000 * ratio) / 10}%${pitch}`;
}
