const extension = /\.([a-z0-9]+)$/i;

/** In lower case and without the dot; empty when the name has none. */
export function fileExtension(name: string): string {
  return extension.exec(name)?.[1].toLowerCase() ?? '';
}

export function stripExtension(name: string): string {
  return name.replace(extension, '');
}
