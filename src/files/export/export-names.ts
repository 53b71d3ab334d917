import { avoidDeviceName, fileExtension, stripExtension, truncateName } from '../../core/file-names';
import { openableExtensions } from '../formats/file-types';
import { chunkText, fitText } from '../formats/text';
import { type ExportFormatId, exportFormats, getExportFormat } from './export-formats';

const audioExtensions = new Set([...openableExtensions, ...exportFormats.flatMap(({ exts }) => exts)]);
const longestName = 200;
/** File systems take 255 bytes, of which a number and the ending need some. Japanese has three a character. */
const mostNameBytes = 240;

/** The name without the ending of an audio file. "Mix v1.2" has none. */
export function stripAudioExtension(name: string): string {
  return audioExtensions.has(fileExtension(name)) ? stripExtension(name) : name;
}

/** What a file of that name is called in the format. */
export function withFormatExtension(name: string, format: ExportFormatId): string {
  return `${stripAudioExtension(name) || 'Untitled'}.${getExportFormat(format)?.ext ?? 'wav'}`;
}

/** Any text as a name that every file system takes. Empty when nothing is left of it. */
export function sanitizeFileName(text: string): string {
  const safe = text
    .normalize()
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
    .replace(/^[.\s]+/, '');
  return avoidDeviceName(chunkText(fitText(truncateName(safe, longestName), mostNameBytes)).trimEnd());
}

/** The name, or with the first free number before its ending. Adds it to those taken, which are in lower case. */
export function uniqueFileName(name: string, taken: Set<string>): string {
  const stem = stripExtension(name);
  let unique = name;
  for (let number = 2; taken.has(unique.toLowerCase()); number++) {
    unique = `${stem} ${number}${name.slice(stem.length)}`;
  }
  taken.add(unique.toLowerCase());
  return unique;
}
