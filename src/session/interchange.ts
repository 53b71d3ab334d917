import { sanitizeFileName } from '../files/export/export-names';
import { escapeXml } from '../files/formats/text';
import { dbToGain } from './graph/levels';
import { clipRenderParts, type LoopPiece, loopPieces } from './graph/parts';
import { reserveMediaName } from './media-names';
import { type Pool, sourceLength } from './pool';
import { clipEnd, trackClips } from './queries';
import type { Clip, SessionState, Track } from './records';

/** The frame rate of the sequence. With `ntsc`, the real rate is `fps` / 1.001. */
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

/** Names the audio file of each source that is used and available. */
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
    names.set(sourceId, reserveMediaName(base, 'wav', taken));
  }
  return names;
}

export interface InterchangeOptions {
  readonly name: string;
  /** By source id. Clips of all other sources are left out. */
  readonly files: ReadonlyMap<string, string>;
  readonly timebase?: Timebase;
}

/** Exports the audio tracks of a session as a sequence for other editors. Each pass of a loop is an item of its own. */
export function writeInterchangeXml(
  state: SessionState,
  pool: Pool,
  { name, files, timebase = { fps: 30, ntsc: false } }: InterchangeOptions,
): string {
  const writer = new SequenceWriter(state, pool, files, timebase);
  const end = state.clips.reduce((last, clip) => Math.max(last, clipEnd(clip)), 0);
  const tracks = state.tracks.filter(({ type }) => type === 'audio').map((track) => writer.track(track));
  const sequence = element('sequence', { id: 'sequence-1' }, [
    textElement('name', name),
    textElement('duration', writer.frames(end)),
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

/** An item of a track. All times are in frames of the timebase, including the duration of its source. */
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
  /** Sources that already have a full description in the document. */
  readonly #described = new Set<string>();
  #items = 0;
  #tracks = 0;

  constructor(state: SessionState, pool: Pool, files: ReadonlyMap<string, string>, { fps, ntsc }: Timebase) {
    this.#state = state;
    this.#pool = pool;
    this.#files = files;
    this.#framesPerSecond = ntsc ? (fps * 1000) / 1001 : fps;
    this.rate = element('rate', {}, [
      textElement('timebase', fps),
      textElement('ntsc', ntsc ? 'TRUE' : 'FALSE'),
    ]);
    this.characteristics = element('samplecharacteristics', {}, [
      textElement('depth', 24),
      textElement('samplerate', state.sampleRate),
    ]);
  }

  frames(sessionFrames: number): number {
    return Math.round((sessionFrames / this.#state.sampleRate) * this.#framesPerSecond);
  }

  /** Writes a track of the sequence for each exported channel. */
  track({ id, channels, mute }: Track): string {
    const count = channels === 1 ? 1 : 2;
    const first = this.#tracks + 1;
    this.#tracks += count;
    const pieces = this.#piecesOf(id);
    const items = pieces.map((piece, index) => this.#clip(piece, count, first, index + 1));
    return Array.from({ length: count }, (_, channel) =>
      element('track', {}, [
        textElement('enabled', mute ? 'FALSE' : 'TRUE'),
        ...items.map((byChannel) => byChannel[channel]),
      ]),
    ).join('');
  }

  /** The audible parts of the clips of a track, in order, with a piece for each pass of a loop. */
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

  /** Null: the piece is shorter than a video frame. */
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
        textElement('linkclipref', id),
        textElement('mediatype', 'audio'),
        textElement('trackindex', firstTrack + channel),
        textElement('clipindex', index),
      ]),
    );
    return ids.map((id, channel) =>
      element('clipitem', { id }, [
        textElement('name', clip.name),
        textElement('duration', duration),
        this.rate,
        textElement('start', start),
        textElement('end', start + length),
        textElement('in', offset),
        textElement('out', offset + length),
        this.#file(sourceId),
        element('sourcetrack', {}, [
          textElement('mediatype', 'audio'),
          textElement('trackindex', Math.min(channel + 1, source.channels.length)),
        ]),
        levelFilter(gain),
        ...(channels > 1 ? links : []),
      ]),
    );
  }

  /** Describes a file the first time, and refers to it by id after that. */
  #file(sourceId: string): string {
    const id = `file-${sourceId}`;
    if (this.#described.has(sourceId)) return `<file id="${escapeXml(id)}"/>`;
    this.#described.add(sourceId);
    const name = this.#files.get(sourceId)!;
    const { channels } = this.#pool.get(sourceId)!;
    return element('file', { id }, [
      textElement('name', name),
      // A "#" would begin a fragment, and the file would not be found.
      textElement('pathurl', encodeURI(name).replaceAll('#', '%23')),
      this.rate,
      textElement('duration', this.frames(channels[0].length)),
      element('media', {}, [
        element('audio', {}, [this.characteristics, textElement('channelcount', channels.length)]),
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
    textElement('parameterid', 'level'),
    textElement('name', 'Level'),
    textElement('valuemin', 0),
    textElement('valuemax', '3.98109'),
    textElement('value', dbToGain(gain).toFixed(5)),
  ]);
  const effect = element('effect', {}, [
    textElement('name', 'Audio Levels'),
    textElement('effectid', 'audiolevels'),
    textElement('effectcategory', 'audiolevels'),
    textElement('effecttype', 'audiolevels'),
    textElement('mediatype', 'audio'),
    parameter,
  ]);
  return element('filter', {}, [effect]);
}

function element(
  name: string,
  attributes: Readonly<Record<string, string>>,
  children: readonly string[],
): string {
  const attributeText = Object.entries(attributes).map(([key, value]) => ` ${key}="${escapeXml(value)}"`);
  return `<${name}${attributeText.join('')}>${children.join('')}</${name}>`;
}

function textElement(name: string, value: string | number): string {
  return `<${name}>${escapeXml(value)}</${name}>`;
}
