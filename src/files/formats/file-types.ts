/** Extensions of files that open as audio. From video files, the audio track is opened. */
export const openableExtensions: readonly string[] = [
  ...['wav', 'wave', 'bwf', 'rf64', 'mp3', 'flac', 'ogg', 'oga', 'opus', 'm4a', 'aac'],
  ...['mp4', 'm4v', 'webm', 'weba', 'mkv', 'aif', 'aiff', 'aifc', 'caf', 'mov'],
];

export const videoExtensions: readonly string[] = ['mp4', 'm4v', 'webm', 'mkv', 'mov'];

/** Formats that no browser decodes. Their names are used in error messages. */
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

/** Signatures to detect some of these formats under a wrong extension. */
const signatures: readonly (readonly [start: string, extension: string])[] = [
  ['0&\xb2u\x8ef\xcf\x11', 'wma'],
  ['#!AMR', 'amr'],
  ['MAC ', 'ape'],
  ['wvpk', 'wv'],
  ['.RMF', 'rm'],
  ['MThd', 'mid'],
];

/** Returns the name of a format that no browser decodes, by the extension or the signature. */
export function undecodableFormat(extension: string, head: Uint8Array): string | undefined {
  const start = String.fromCharCode(...head);
  const found = signatures.find(([beginning]) => start.startsWith(beginning));
  return undecodableFormats.get(extension) ?? (found && undecodableFormats.get(found[1]));
}

/** The `accept` attribute for audio files. */
export const audioFileAccept = [
  ...openableExtensions.map((extension) => `.${extension}`),
  'audio/*',
  'video/mp4',
  'video/webm',
].join(',');
