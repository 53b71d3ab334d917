const extension = /\.([a-z0-9]+)$/i;

/** Returns the extension in lower case, without the dot. Empty if there is none. */
export function fileExtension(name: string): string {
  return extension.exec(name)?.[1].toLowerCase() ?? '';
}

export function stripExtension(name: string): string {
  return name.replace(extension, '');
}

/**
 * Normalizes the letter case and the Unicode form of a text for comparisons. File names from a Mac may contain "ü" as
 * two characters, while keyboards type one.
 */
export function normalizeForSearch(text: string): string {
  return text.normalize().toLowerCase();
}

/** Finds a file by its name, or else by its normalized name: on a Mac, accents may have become separate characters. */
export function findFileByName<File extends { readonly name?: string }>(
  files: readonly File[],
  wanted: string,
): File | undefined {
  const composed = wanted.normalize();
  return (
    files.find(({ name }) => name === wanted) ?? files.find(({ name }) => name?.normalize() === composed)
  );
}

/**
 * Renames "Aux" to "Aux_" and the like: Windows reserves some names for devices, with any extension, and can't unpack
 * files of that name.
 */
export function avoidDeviceName(name: string): string {
  return name.replace(/^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i, '$1_');
}

/**
 * The end of a name from a word boundary on, at most 12 characters with the extension. Shortened names keep it, since
 * takes and channels of a recording often differ only there.
 */
export function nameEnd(name: string): string {
  return /.((?!\.)[\s\p{P}].{0,11})$/su.exec(name)?.[1] ?? '';
}

/** Truncates a name without leaving half of a surrogate pair, such as an emoji. */
export function truncateName(name: string, maxLength: number): string {
  return name.slice(0, maxLength).replace(/\p{Cs}/gu, '');
}
