import { avoidDeviceName, fileExtension, stripExtension, truncateName } from '../../core/file-names';
import { openableExtensions } from '../formats/file-types';
import { chunkText, fitText } from '../formats/text';
import { type ExportFormatId, exportFormats, getExportFormat } from './export-formats';

const audioExtensions = new Set([...openableExtensions, ...exportFormats.flatMap(({ exts }) => exts)]);
const maxNameLength = 200;
/** File systems allow 255 bytes, including a number and the extension. Japanese characters take three bytes each. */
const maxNameBytes = 240;

/** Removes the extension of an audio file. "Mix v1.2" has none. */
export function stripAudioExtension(name: string): string {
  return audioExtensions.has(fileExtension(name)) ? stripExtension(name) : name;
}

/** Replaces the extension by that of the format. */
export function withFormatExtension(name: string, format: ExportFormatId): string {
  return `${stripAudioExtension(name) || 'Untitled'}.${getExportFormat(format)?.ext ?? 'wav'}`;
}

/** Converts text to a name that is valid in every file system. Empty: no valid characters. */
export function sanitizeFileName(text: string): string {
  const safe = text
    .normalize()
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
    .replace(/^[.\s]+/, '');
  return avoidDeviceName(chunkText(fitText(truncateName(safe, maxNameLength), maxNameBytes)).trimEnd());
}

/** Adds a number to the name if it is already taken. `taken` contains names in lower case, and gets the new one. */
export function uniqueFileName(name: string, taken: Set<string>): string {
  const stem = stripExtension(name);
  let unique = name;
  for (let number = 2; taken.has(unique.toLowerCase()); number++) {
    unique = `${stem} ${number}${name.slice(stem.length)}`;
  }
  taken.add(unique.toLowerCase());
  return unique;
}
