const utf8Encoder = new TextEncoder();
const utf8Decoder = new TextDecoder();
const strictDecoder = new TextDecoder('utf-8', { fatal: true });

/** The maximum length of a text in bytes. Longer ones are damaged. */
const maxTextBytes = 4 * 2 ** 20;

export function utf8Bytes(text: string): Uint8Array<ArrayBuffer> {
  return utf8Encoder.encode(text);
}

export function utf8Text(bytes: Uint8Array): string {
  return utf8Decoder.decode(bytes.subarray(0, maxTextBytes));
}

/** Decodes text of unknown encoding, without trailing zeros: UTF-8, or else Latin-1 as in older programs. */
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

/** Decodes text up to its terminating zero. Some programs leave other data after it. */
export function terminatedText(bytes: Uint8Array): string {
  const end = bytes.indexOf(0);
  return chunkText(end < 0 ? bytes : bytes.subarray(0, end));
}

/** Encodes Latin-1. Other characters become question marks. */
export function latin1Bytes(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(text, (character) => (character <= 'ÿ' ? character.charCodeAt(0) : 63));
}

/** Decodes Latin-1. The browser's "latin1" decoder is Windows-1252 instead. */
export function latin1Text(bytes: Uint8Array): string {
  const end = Math.min(bytes.length, maxTextBytes);
  let text = '';
  for (let at = 0; at < end; at += 8192) {
    text += String.fromCharCode(...bytes.subarray(at, Math.min(end, at + 8192)));
  }
  return text;
}

/** Reads a four-character code (FourCC), the id of chunks, boxes and pages. Pads with zeros at the end. */
export function fourCc(bytes: Uint8Array, at: number): string {
  return String.fromCharCode(bytes[at], bytes[at + 1], bytes[at + 2], bytes[at + 3]);
}

/** Encodes UTF-8 for a field of fixed width: padded with zeros, or truncated between characters. */
export function fitText(text: string, width: number): Uint8Array<ArrayBuffer> {
  const bytes = utf8Bytes(text);
  let end = Math.min(bytes.length, width);
  while (end > 0 && (bytes[end] & 0xc0) === 0x80) end--;
  const fitted = new Uint8Array(width);
  fitted.set(bytes.subarray(0, end));
  return fitted;
}

/** Escapes text for XML. Removes control characters, which XML can't represent. */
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
