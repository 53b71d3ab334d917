import { canEncodeWithPlatformEncoder, type PlatformFormat } from '../formats/platform-encoder';
import { type ExportFormatId, exportFormats } from './export-formats';

let writable: Promise<ReadonlySet<ExportFormatId>> | undefined;

/** Returns the formats that this browser can write. Memoized. */
export function writableFormats(): Promise<ReadonlySet<ExportFormatId>> {
  writable ??= findWritableFormats();
  return writable;
}

async function findWritableFormats(): Promise<ReadonlySet<ExportFormatId>> {
  const found = new Set<ExportFormatId>();
  for (const { id, platform } of exportFormats) {
    if (!platform || (await canEncodeWithPlatformEncoder(id as PlatformFormat))) found.add(id);
  }
  return found;
}
