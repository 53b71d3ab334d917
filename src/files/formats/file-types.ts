/** Files that open as audio, by extension. Those of `videoExtensions` open with their sound. */
export const openableExtensions: readonly string[] = [
  ...['wav', 'wave', 'bwf', 'rf64', 'mp3', 'flac', 'ogg', 'oga', 'opus', 'm4a', 'aac'],
  ...['mp4', 'm4v', 'webm', 'weba', 'mkv', 'aif', 'aiff', 'aifc', 'caf', 'mov'],
];

export const videoExtensions: readonly string[] = ['mp4', 'm4v', 'webm', 'mkv', 'mov'];

/** Formats that no browser decodes, so that the user can be told what to do instead. */
const undecodableFormats: ReadonlyMap<string, string> = new Map([
  ['wma', 'Windows Media Audio'],
  ['ape', "Monkey's Audio"],
  ['wv', 'WavPack'],
  ['ra', 'RealAudio'],
  ['rm', 'RealMedia'],
  ['mid', 'MIDI'],
  ['midi', 'MIDI'],
  ['amr', 'AMR'],
  ['ac3', 'Dolby Digital'],
  ['dts', 'DTS'],
]);

/** What files of some of them begin with, whatever they are called. */
const signatures: readonly (readonly [start: string, extension: string])[] = [
  ['0&\xb2u\x8ef\xcf\x11', 'wma'],
  ['#!AMR', 'amr'],
  ['MAC ', 'ape'],
  ['wvpk', 'wv'],
  ['.RMF', 'rm'],
  ['MThd', 'mid'],
];

/** The format of a file that no browser decodes, by its name or, where that is wrong, by its first bytes. */
export function undecodableFormat(extension: string, head: Uint8Array): string | undefined {
  const start = String.fromCharCode(...head);
  const found = signatures.find(([beginning]) => start.startsWith(beginning));
  return undecodableFormats.get(extension) ?? (found && undecodableFormats.get(found[1]));
}

/** What a file input is asked to offer. */
export const audioFileAccept = [
  ...openableExtensions.map((extension) => `.${extension}`),
  'audio/*',
  'video/mp4',
  'video/webm',
].join(',');
