import { sanitizeFileName } from '../files/export/export-names';
import { escapeXml } from '../files/formats/text';
import { dbToGain } from './graph/levels';
import { clipRenderParts, loopPieces } from './graph/parts';
import { takeMediaName } from './media-names';
import { type Pool, sourceLength } from './pool';
import { clipEnd, trackClips } from './queries';
import type { Clip, SessionState, Track } from './records';

/** The frames of picture that the other program counts in. NTSC rates are a thousandth slower than they are called. */
export interface Timebase {
  readonly fps: number;
  readonly ntsc: boolean;
}

const timebases = new Map<string, Timebase>([
  ['smpte24', { fps: 24, ntsc: false }],
  ['smpte25', { fps: 25, ntsc: false }],
  ['smpte30', { fps: 30, ntsc: false }],
  ['smpte2398', { fps: 24, ntsc: true }],
  ['smpte2997', { fps: 30, ntsc: true }],
  ['smpte2997df', { fps: 30, ntsc: true }],
  ['smpte5994', { fps: 60, ntsc: true }],
  ['smpte5994df', { fps: 60, ntsc: true }],
]);

export function interchangeTimebase(timeFormat: string): Timebase {
  return timebases.get(timeFormat) ?? { fps: 30, ntsc: false };
}

/** A name for the audio file of each source that clips play and that could be found. */
export function interchangeFileNames(
  { clips }: Pick<SessionState, 'clips'>,
  pool: Pool,
): Map<string, string> {
  const names = new Map<string, string>();
  const taken = new Set<string>();
  for (const { sourceId } of clips) {
    const source = pool.get(sourceId);
    if (names.has(sourceId) || !source?.channels.length) continue;
    const base = sanitizeFileName((source.name || 'Audio').replace(/\.[a-z0-9]{1,5}$/i, '')) || 'Audio';
    names.set(sourceId, takeMediaName(base, 'wav', taken));
  }
  return names;
}

export interface InterchangeOptions {
  readonly name: string;
  /** By source. Clips of others are left out. */
  readonly files: ReadonlyMap<string, string>;
  readonly timebase?: Timebase;
}

/** The audio tracks of a session as other editors read them. Loops are written out, one item a pass. */
export function writeInterchangeXml(
  state: SessionState,
  pool: Pool,
  { name, files, timebase = { fps: 30, ntsc: false } }: InterchangeOptions,
): string {
  const writer = new SequenceWriter(state, pool, files, timebase);
  const end = state.clips.reduce((last, clip) => Math.max(last, clipEnd(clip)), 0);
  const tracks = state.tracks.filter(({ type }) => type === 'audio').map((track) => writer.track(track));
  const sequence = element('sequence', { id: 'sequence-1' }, [
    leaf('name', name),
    leaf('duration', writer.frames(end)),
    writer.rate,
    element('media', {}, [
      element('audio', {}, [element('format', {}, [writer.characteristics]), ...tracks]),
    ]),
  ]);
  const document = element('xmeml', { version: '5' }, [sequence]);
  return `<?xml version="1.0" encoding="UTF-8"?>\n<!DOCTYPE xmeml>\n${document}\n`;
}

class SequenceWriter {
  readonly rate: string;
  readonly characteristics: string;
  readonly #state: SessionState;
  readonly #pool: Pool;
  readonly #files: ReadonlyMap<string, string>;
  readonly #framesPerSecond: number;
  /** Sources that the document has described. */
  readonly #described = new Set<string>();
  #items = 0;
  #tracks = 0;

  constructor(state: SessionState, pool: Pool, files: ReadonlyMap<string, string>, { fps, ntsc }: Timebase) {
    this.#state = state;
    this.#pool = pool;
    this.#files = files;
    this.#framesPerSecond = ntsc ? (fps * 1000) / 1001 : fps;
    this.rate = element('rate', {}, [leaf('timebase', fps), leaf('ntsc', ntsc ? 'TRUE' : 'FALSE')]);
    this.characteristics = element('samplecharacteristics', {}, [
      leaf('depth', 24),
      leaf('samplerate', state.sampleRate),
    ]);
  }

  frames(sessionFrames: number): number {
    return Math.round((sessionFrames / this.#state.sampleRate) * this.#framesPerSecond);
  }

  /** One track of the sequence for each channel that is exported. */
  track({ id, channels, mute }: Track): string {
    const count = channels === 1 ? 1 : 2;
    const first = this.#tracks + 1;
    this.#tracks += count;
    const pieces = trackClips(this.#state, id)
      .filter((clip) => !clip.mute && this.#files.has(clip.sourceId))
      .flatMap((clip) => this.#piecesOf(clip))
      .sort((a, b) => a.start - b.start);
    const items = partInMiddle(pieces).map((clip, index) => this.#clip(clip, count, first, index + 1));
    return Array.from({ length: count }, (_, channel) =>
      element('track', {}, [
        leaf('enabled', mute ? 'FALSE' : 'TRUE'),
        ...items.map((byChannel) => byChannel[channel]),
      ]),
    ).join('');
  }

  /** What is heard of a clip: what others cover would lie on top elsewhere. */
  #piecesOf(clip: Clip): Clip[] {
    const length = sourceLength(this.#pool, clip.sourceId);
    const { parts = [] } = clipRenderParts(this.#state, clip.trackId).get(clip.id) ?? {};
    return parts.flatMap(([from, to]) =>
      loopPieces(clip, from, to, length).map((piece) => ({ ...clip, ...piece })),
    );
  }

  #clip(clip: Clip, channels: number, firstTrack: number, index: number): string[] {
    const { sourceId, start, offset, length, gain } = clip;
    const source = this.#pool.get(sourceId)!;
    const duration = this.frames(source.channels[0].length);
    const first = this.frames(start);
    // Rounded by itself, it would leave the pieces of one take up to a frame apart.
    const from = first + this.frames(offset - start);
    const count = Math.max(0, Math.min(this.frames(start + length) - first, duration - from));
    const ids = Array.from({ length: channels }, () => `clipitem-${++this.#items}`);
    const links = ids.map((id, channel) =>
      element('link', {}, [
        leaf('linkclipref', id),
        leaf('mediatype', 'audio'),
        leaf('trackindex', firstTrack + channel),
        leaf('clipindex', index),
      ]),
    );
    return ids.map((id, channel) =>
      element('clipitem', { id }, [
        leaf('name', clip.name),
        leaf('duration', duration),
        this.rate,
        leaf('start', first),
        leaf('end', first + count),
        leaf('in', from),
        leaf('out', from + count),
        this.#file(sourceId),
        element('sourcetrack', {}, [
          leaf('mediatype', 'audio'),
          leaf('trackindex', Math.min(channel + 1, source.channels.length)),
        ]),
        levelFilter(gain),
        ...(channels > 1 ? links : []),
      ]),
    );
  }

  /** Described in full the first time, and then only named. */
  #file(sourceId: string): string {
    const id = `file-${sourceId}`;
    if (this.#described.has(sourceId)) return `<file id="${escapeXml(id)}"/>`;
    this.#described.add(sourceId);
    const name = this.#files.get(sourceId)!;
    const { channels } = this.#pool.get(sourceId)!;
    return element('file', { id }, [
      leaf('name', name),
      // A "#" would begin a fragment, and the file would not be found.
      leaf('pathurl', encodeURI(name).replaceAll('#', '%23')),
      this.rate,
      leaf('duration', this.frames(channels[0].length)),
      element('media', {}, [
        element('audio', {}, [this.characteristics, leaf('channelcount', channels.length)]),
      ]),
    ]);
  }
}

/** The items of a track must not overlap. Clips that crossfade meet in the middle. */
function partInMiddle(pieces: readonly Clip[]): Clip[] {
  const meeting = (one: Clip, next?: Clip) =>
    next && clipEnd(one) > next.start ? Math.round((clipEnd(one) + next.start) / 2) : null;
  return pieces.map((piece, i) => {
    const start = (i > 0 && meeting(pieces[i - 1], piece)) || piece.start;
    const end = meeting(piece, pieces[i + 1]) ?? clipEnd(piece);
    return { ...piece, start, offset: piece.offset + start - piece.start, length: end - start };
  });
}

function levelFilter(gain: number): string {
  const parameter = element('parameter', {}, [
    leaf('parameterid', 'level'),
    leaf('name', 'Level'),
    leaf('valuemin', 0),
    leaf('valuemax', '3.98109'),
    leaf('value', dbToGain(gain).toFixed(5)),
  ]);
  const effect = element('effect', {}, [
    leaf('name', 'Audio Levels'),
    leaf('effectid', 'audiolevels'),
    leaf('effectcategory', 'audiolevels'),
    leaf('effecttype', 'audiolevels'),
    leaf('mediatype', 'audio'),
    parameter,
  ]);
  return element('filter', {}, [effect]);
}

function element(
  name: string,
  attributes: Readonly<Record<string, string>>,
  children: readonly string[],
): string {
  const listed = Object.entries(attributes).map(([key, value]) => ` ${key}="${escapeXml(value)}"`);
  return `<${name}${listed.join('')}>${children.join('')}</${name}>`;
}

function leaf(name: string, value: string | number): string {
  return `<${name}>${escapeXml(value)}</${name}>`;
}
