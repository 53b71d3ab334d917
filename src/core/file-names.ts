const extension = /\.([a-z0-9]+)$/i;

/** In lower case and without the dot; empty when the name has none. */
export function fileExtension(name: string): string {
  return extension.exec(name)?.[1].toLowerCase() ?? '';
}

export function stripExtension(name: string): string {
  return name.replace(extension, '');
}

/**
 * A text as searches compare it: in lower case, and with "ü" as one character. Names from a Mac may have two, the "u" and
 * its dots, while keyboards type one.
 */
export function normalizeForSearch(text: string): string {
  return text.normalize().toLowerCase();
}

/** The file of that name. One that went through a Mac may have come back with its accents as characters of their own. */
export function findFileByName<File extends { readonly name?: string }>(
  files: readonly File[],
  wanted: string,
): File | undefined {
  const composed = wanted.normalize();
  return (
    files.find(({ name }) => name === wanted) ?? files.find(({ name }) => name?.normalize() === composed)
  );
}

/** "Aux" as "Aux_": Windows keeps some names for its devices, with any ending, and unpacks no file under them. */
export function avoidDeviceName(name: string): string {
  return name.replace(/^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i, '$1_');
}

/**
 * The last words of a name with its extension, or nothing where they are long. What is cut for want of room keeps them:
 * takes and channels of one recording begin alike.
 */
export function nameEnd(name: string): string {
  return /.((?!\.)[\s\p{P}].{0,11})$/su.exec(name)?.[1] ?? '';
}

/** The beginning of a name. Half an emoji, which a cut may leave, is another character once it is written. */
export function truncateName(name: string, maxLength: number): string {
  return name.slice(0, maxLength).replace(/\p{Cs}/gu, '');
}
