/** Files that open as audio, by extension. Those of `videoExtensions` open with their sound. */
export const openableExtensions: readonly string[] = [
  ...['wav', 'wave', 'bwf', 'rf64', 'mp3', 'flac', 'ogg', 'oga', 'opus', 'm4a', 'aac'],
  ...['mp4', 'm4v', 'webm', 'weba', 'mkv', 'aif', 'aiff', 'aifc', 'caf', 'mov'],
];

export const videoExtensions: readonly string[] = ['mp4', 'm4v', 'webm', 'mkv', 'mov'];

/** Formats that no browser decodes, so that the user can be told what to do instead. */
export const undecodableFormats: ReadonlyMap<string, string> = new Map([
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

/** What a file input is asked to offer. */
export const audioFileAccept = [
  ...openableExtensions.map((extension) => `.${extension}`),
  'audio/*',
  'video/mp4',
  'video/webm',
].join(',');
