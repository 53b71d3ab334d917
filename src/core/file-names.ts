const extension = /\.([a-z0-9]+)$/i;

/** In lower case and without the dot; empty when the name has none. */
export function fileExtension(name: string): string {
  return extension.exec(name)?.[1].toLowerCase() ?? '';
}

export function stripExtension(name: string): string {
  return name.replace(extension, '');
}

/** The beginning of a name. Half an emoji, which a cut may leave, is another character once it is written. */
export function cutName(name: string, most: number): string {
  return name.slice(0, most).replace(/\p{Cs}/gu, '');
}
