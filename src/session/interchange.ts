import { sanitizeFileName } from '../files/export/export-names';
import { escapeXml } from '../files/formats/text';
import { dbToGain } from './graph/levels';
import { clipRenderParts, type LoopPiece, loopPieces } from './graph/parts';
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

/** An audible part of a clip, in session frames. */
interface ClipPart {
  readonly clip: Clip;
  readonly start: number;
  readonly end: number;
}

/** One item of a track. Its times, and the duration of its source, are in frames of the timebase. */
interface Piece extends LoopPiece {
  readonly clip: Clip;
  readonly duration: number;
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
    const pieces = this.#piecesOf(id);
    const items = pieces.map((piece, index) => this.#clip(piece, count, first, index + 1));
    return Array.from({ length: count }, (_, channel) =>
      element('track', {}, [
        leaf('enabled', mute ? 'FALSE' : 'TRUE'),
        ...items.map((byChannel) => byChannel[channel]),
      ]),
    ).join('');
  }

  /** The audible parts of a track's clips, in order. A looped clip gives one for each pass. */
  #piecesOf(trackId: string): Piece[] {
    const rendered = clipRenderParts(this.#state, trackId);
    const parts = trackClips(this.#state, trackId)
      .filter(({ sourceId }) => this.#files.has(sourceId))
      .flatMap((clip) => rendered.get(clip.id)?.parts.map(([start, end]) => ({ clip, start, end })) ?? []);
    return cutOverlaps(parts).flatMap(({ clip, start, end }) =>
      loopPieces(clip, start, end, sourceLength(this.#pool, clip.sourceId)).flatMap(
        (piece) => this.#toTimebase(clip, piece) ?? [],
      ),
    );
  }

  /** Null: the piece is shorter than a frame of picture. */
  #toTimebase(clip: Clip, { start, offset, length }: LoopPiece): Piece | null {
    const duration = this.frames(sourceLength(this.#pool, clip.sourceId));
    const first = this.frames(start);
    // Rounded separately, the offsets of adjacent pieces of a take would differ by up to a frame.
    const from = first - this.frames(start - offset);
    const count = Math.min(this.frames(start + length) - first, duration - from);
    return count > 0 ? { clip, duration, start: first, offset: from, length: count } : null;
  }

  #clip(piece: Piece, channels: number, firstTrack: number, index: number): string[] {
    const { clip, duration, start, offset, length } = piece;
    const { sourceId, gain } = clip;
    const source = this.#pool.get(sourceId)!;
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
        leaf('start', start),
        leaf('end', start + length),
        leaf('in', offset),
        leaf('out', offset + length),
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

/** Sorts the parts of a track, whose items must not overlap, and cuts crossfades in the middle. */
function cutOverlaps(parts: readonly ClipPart[]): ClipPart[] {
  const cut: ClipPart[] = [];
  for (const part of parts.toSorted((a, b) => a.start - b.start)) {
    const last = cut.at(-1);
    if (!last || last.end <= part.start) {
      cut.push(part);
    } else if (part.end > last.end) {
      const middle = Math.round((part.start + last.end) / 2);
      cut.splice(-1, 1, { ...last, end: middle }, { ...part, start: middle });
    }
  }
  return cut;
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
