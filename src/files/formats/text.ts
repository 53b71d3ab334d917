const utf8Encoder = new TextEncoder();
const utf8Decoder = new TextDecoder();
const strictDecoder = new TextDecoder('utf-8', { fatal: true });

/** Bytes read of one text. What claims to be longer is damage, not a tag. */
const maxTextBytes = 4 * 2 ** 20;

export function utf8Bytes(text: string): Uint8Array<ArrayBuffer> {
  return utf8Encoder.encode(text);
}

export function utf8Text(bytes: Uint8Array): string {
  return utf8Decoder.decode(bytes.subarray(0, maxTextBytes));
}

/**
 * A text from a chunk that names no encoding, without the zeros that fill it up: UTF-8, or Latin-1 as older
 * programs write it.
 */
export function chunkText(bytes: Uint8Array): string {
  let end = Math.min(bytes.length, maxTextBytes);
  while (end > 0 && bytes[end - 1] === 0) end--;
  const text = bytes.subarray(0, end);
  try {
    return strictDecoder.decode(text);
  } catch {
    return latin1Text(text);
  }
}

/** One byte a character. Characters beyond Latin-1 become question marks. */
export function latin1Bytes(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(text, (character) => (character <= 'ÿ' ? character.charCodeAt(0) : 63));
}

/** One character a byte. (The platform's "latin1" decoder reads Windows-1252 instead.) */
export function latin1Text(bytes: Uint8Array): string {
  const end = Math.min(bytes.length, maxTextBytes);
  let text = '';
  for (let at = 0; at < end; at += 8192) {
    text += String.fromCharCode(...bytes.subarray(at, Math.min(end, at + 8192)));
  }
  return text;
}

/** The four characters by which chunks, boxes and pages are named. Past the end of the bytes it has zeros. */
export function fourCc(bytes: Uint8Array, at: number): string {
  return String.fromCharCode(bytes[at], bytes[at + 1], bytes[at + 2], bytes[at + 3]);
}

/** The UTF-8 bytes of a text in a field of fixed width: filled with zeros, or cut between characters. */
export function fitText(text: string, width: number): Uint8Array<ArrayBuffer> {
  const bytes = utf8Bytes(text);
  let end = Math.min(bytes.length, width);
  while (end > 0 && (bytes[end] & 0xc0) === 0x80) end--;
  const fitted = new Uint8Array(width);
  fitted.set(bytes.subarray(0, end));
  return fitted;
}

/** Text for an XML document. Control characters have no place in one, however they are written. */
export function escapeXml(value: string | number): string {
  return (
    String(value)
      // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it takes out
      .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')
      .replaceAll('&', '&amp;')
      .replaceAll('<', '&lt;')
      .replaceAll('>', '&gt;')
      .replaceAll('"', '&quot;')
  );
}
