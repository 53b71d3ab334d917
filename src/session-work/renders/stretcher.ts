import type { App } from '../../core/app';
import { UserError } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import { type DerivedStretch, isEditedRender, isMissingEdit, type PoolSource } from '../../session/pool';
import type { Clip, ClipStretch } from '../../session/records';
import { unremixClips } from '../../session/remix/edits';
import { isRemixed } from '../../session/remix/settings';
import { type StretchPatch, stretchClips } from '../../session/stretch/edits';
import { linearResample } from '../../session/stretch/placeholder';
import { derivedStretchKey, isStretchActive, stretchSettings } from '../../session/stretch/settings';
import { RenderQueue } from './render-queue';
import { renderStretch, stretchedLength } from './render-stretch';

const stretchers = new WeakMap<SessionDocument, ClipStretcher>();

/** The stretcher of a session, created lazily. */
export function clipStretcher(app: App, session: SessionDocument): ClipStretcher {
  return stretchers.get(session) ?? new ClipStretcher(app, session);
}

/**
 * Changes the length and the pitch of clips. Each stretched version is a source of its own: a placeholder of the right
 * length until the queue has rendered it.
 */
export class ClipStretcher {
  readonly #app: App;
  readonly #session: SessionDocument;
  readonly #queue: RenderQueue;
  /** Edited stretches whose original has changed, and about which the user was notified. */
  readonly #notified = new Set<string>();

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

  /**
   * Changes the stretch settings of clips, as one undo step. This removes remixes, since a clip is either remixed or
   * stretched.
   */
  apply(
    label: string,
    ids: Iterable<string>,
    change: StretchPatch | ((clip: Clip) => StretchPatch),
  ): boolean {
    const patch = typeof change === 'function' ? change : () => change;
    const { state } = this.#session;
    const listed = new Set(ids);
    const remixed = state.clips.filter((clip) => listed.has(clip.id) && isRemixed(clip));
    const keptRemixes = remixed.filter((clip) => clip.locked || (patch(clip).mode ?? 'off') === 'off');
    for (const { id } of keptRemixes) listed.delete(id);
    const unremixed = unremixClips(
      state,
      remixed.filter((clip) => !keptRemixes.includes(clip)).map(({ id }) => id),
    );
    const stretched = stretchClips(unremixed, listed, patch, (id, settings) => this.derived(id, settings));
    if (stretched === state) return false;
    this.#session.apply(label, stretched);
    if (unremixed !== state) this.#app.setStatus('Remix turned off: a clip is either remixed or stretched');
    return true;
  }

  /** Returns the id of the source for a stretched version, and adds it if there is none yet. */
  derived(sourceId: string, settings: ClipStretch, key = derivedStretchKey(sourceId, settings)): string {
    const existing = this.#session.pool.get(key);
    if (existing && existing.channels.length > 0 && !existing.failed) return key;
    const original = this.#session.pool.get(sourceId);
    if (!original || original.channels.length === 0) {
      throw new UserError('This clip’s media is offline, so it cannot be stretched.');
    }
    this.#session.addSource({
      id: key,
      name: `${original.name || 'Audio'} (${describe(settings)})`,
      channels: this.#makePlaceholder(original, settings),
      pending: true,
      derived: derivationOf(original, settings),
    });
    this.#queue.add(key);
    return key;
  }

  /**
   * Updates stretched clips after changes of their originals. Stretches that were stored with the session are assumed
   * to be up to date, and missing ones are rendered again.
   */
  sync(): void {
    for (const clip of this.#session.state.clips) {
      const settings = stretchSettings(clip);
      if (isStretchActive(settings)) this.#syncClip(clip, settings);
    }
  }

  #syncClip({ sourceId: key }: Clip, settings: ClipStretch): void {
    const { pool } = this.#session;
    const original = pool.get(settings.sourceId);
    const source = pool.get(key);
    if (!original || original.channels.length === 0 || original === source || isMissingEdit(source)) return;
    const derived = derivationOf(original, settings);
    if (!source) this.derived(original.id, settings, key);
    else if (source.channels.length === 0) {
      pool.markRenderPending(key, derived, this.#makePlaceholder(original, settings));
    } else if (!source.derived) pool.setDerivation(key, derived);
    else if (isEditedRender(source)) this.#keepEdited(source, original);
    else if (source.derived.fromRef !== original.channels) {
      this.#notified.delete(key);
      pool.markRenderPending(key, derived);
    }
    if (pool.get(key)?.pending) this.#queue.add(key);
  }

  #keepEdited(source: PoolSource, original: PoolSource): void {
    const { id, pending, derived } = source;
    if (pending) this.#session.pool.keepEditedRender(id);
    else if (derived!.fromRef !== original.channels && !this.#notified.has(id)) {
      this.#notified.add(id);
      this.#app.notify(keptRenderNotice(source, original));
    }
  }

  /** The same stretch in the other quality if there is one, else a fast resampling to the right length. */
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

/** The notice that an edited render does not follow its original. */
export function keptRenderNotice({ name }: PoolSource, original: PoolSource): string {
  return `"${original.name || 'Audio'}" was changed. "${name}" stays as it was edited.`;
}

function derivationOf({ id, channels }: PoolSource, settings: ClipStretch): DerivedStretch {
  const { mode, ratio, semitones, formants } = settings;
  return { from: id, fromRef: channels, mode, ratio, semitones, formants };
}

function describe({ ratio, semitones }: ClipStretch): string {
  const pitch = semitones === 0 ? '' : ` ${semitones > 0 ? '+' : ''}${semitones} st`;
  return `${Math.round(1000 * ratio) / 10}%${pitch}`;
}
