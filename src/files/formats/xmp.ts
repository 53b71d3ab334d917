import type { MetadataRecord } from '../../audio/state';
import { type ForeignMetadata, foreignOfKind } from './foreign-metadata';
import { cleanMetadata } from './metadata';
import { escapeXml, utf8Bytes, utf8Text } from './text';

/** The type of a property's values: alternatives by language, ordered, unordered, or plain text. */
type Container = 'alt' | 'seq' | 'bag' | 'text';

const properties: readonly (readonly [field: string, property: string, container: Container])[] = [
  ['title', 'dc:title', 'alt'],
  ['artist', 'dc:creator', 'seq'],
  ['copyright', 'dc:rights', 'alt'],
  ['keywords', 'dc:subject', 'bag'],
  ['source', 'dc:source', 'text'],
  ['description', 'dc:description', 'alt'],
  ['publisher', 'dc:publisher', 'bag'],
  ['contributor', 'dc:contributor', 'bag'],
  ['language', 'dc:language', 'bag'],
  ['xmpDate', 'dc:date', 'seq'],
  ['identifier', 'dc:identifier', 'text'],
  ['relation', 'dc:relation', 'bag'],
];

/** The XML namespace of `dc:`. */
const dublinCore = 'xmlns:dc="http://purl.org/dc/elements/1.1/"';

/** Fields that only XMP can store. Without any of them, no XMP packet is written. */
export const xmpOnlyFields: readonly string[] = [
  'description',
  'publisher',
  'contributor',
  'language',
  'xmpDate',
  'identifier',
  'relation',
];

/**
 * Builds an XMP packet, if the file needs one. A packet of another program is only updated, since it may contain more
 * data. Null: other tags store everything.
 */
export function buildNeededXmp(
  record: MetadataRecord,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> | null {
  const clean = cleanMetadata(record);
  const [original] = foreignOfKind(foreign, 'xmp');
  const updated = original && updateXmp(utf8Text(original.body), clean);
  if (updated) return utf8Bytes(updated);
  const needed = xmpOnlyFields.some((field) => clean[field]);
  return needed ? utf8Bytes(buildXmpPacket(clean)!) : null;
}

const descriptionEnd = '</rdf:Description>';

/** Updates the properties that differ from the record. Null: a property can't be inserted. */
function updateXmp(packet: string, record: MetadataRecord): string | null {
  const current = cleanMetadata(readXmp(packet));
  let updated = packet;
  for (const [field, property, container] of properties) {
    const text = record[field] ?? '';
    if (text === (current[field] ?? '')) continue;
    const content = text && containerContent(text, container);
    const element = findElement(updated, property);
    if (element) {
      const start = element.contentEnd - element.content.length;
      updated = updated.slice(0, start) + content + updated.slice(element.contentEnd);
    } else if (current[field]) {
      updated = updated.replace(attributePattern(property), () => ` ${property}="${escapeXml(text)}"`);
    } else if (xmpOnlyFields.includes(field)) {
      const at = updated.lastIndexOf(descriptionEnd);
      if (at < 0) return null;
      const newElement = `<${property} ${dublinCore}>${content}</${property}>`;
      updated = updated.slice(0, at) + newElement + updated.slice(at);
    }
  }
  return updated;
}

/** Parses the properties of an XMP packet. */
export function readXmp(packet: string): MetadataRecord {
  const record: Record<string, string> = {};
  for (const [field, property, container] of properties) {
    const element = findElement(packet, property);
    const value = element ? elementValue(element.content, container) : attributeValue(packet, property);
    const text = field === 'xmpDate' ? value.split(';')[0].slice(0, 10).trim() : value;
    if (text) record[field] = text;
  }
  return record;
}

/** Builds an XMP packet with all non-empty properties. Null: none. */
export function buildXmpPacket(record: MetadataRecord): string | null {
  const clean = cleanMetadata(record);
  const lines = properties
    .filter(([field]) => clean[field])
    .map(([field, property, container]) => {
      return `  <${property}>${containerContent(clean[field], container)}</${property}>`;
    });
  if (lines.length === 0) return null;
  return [
    '<?xpacket begin="\uFEFF" id="W5M0MpCehiHzreSzNTczkc9d"?>',
    '<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">',
    ` <rdf:Description rdf:about="" ${dublinCore}>`,
    ...lines,
    ' </rdf:Description>',
    '</rdf:RDF>',
    '<?xpacket end="w"?>',
  ].join('\n');
}

function containerContent(value: string, container: Container): string {
  if (container === 'text') return escapeXml(value);
  if (container === 'alt') {
    return `<rdf:Alt><rdf:li xml:lang="x-default">${escapeXml(value)}</rdf:li></rdf:Alt>`;
  }
  const items = value
    .split(container === 'bag' ? /[,;\r\n]/ : /[;\r\n]/)
    .map((item) => item.trim())
    .filter(Boolean)
    .map((item) => `<rdf:li>${escapeXml(item)}</rdf:li>`);
  const list = container === 'bag' ? 'rdf:Bag' : 'rdf:Seq';
  return `<${list}>${items.join('')}</${list}>`;
}

interface Element {
  readonly attributes: string;
  readonly content: string;
  readonly contentEnd: number;
}

/** Finds the next element with a name. Scans the text only once, even if it is damaged. */
function findElement(xml: string, name: string, from = 0): Element | null {
  for (let at = from; ; ) {
    const start = xml.indexOf(`<${name}`, at);
    if (start < 0) return null;
    at = start + name.length + 1;
    if (!/[\s>]/.test(xml.charAt(at))) continue;
    const open = xml.indexOf('>', at);
    const attributes = xml.slice(at, open);
    if (open < 0) return null;
    at = open + 1;
    if (attributes.endsWith('/')) continue;
    const end = xml.indexOf(`</${name}>`, at);
    return end < 0 ? null : { attributes, content: xml.slice(at, end), contentEnd: end };
  }
}

function elementValue(content: string, container: Container): string {
  const items: Element[] = [];
  for (
    let item = findElement(content, 'rdf:li');
    item;
    item = findElement(content, 'rdf:li', item.contentEnd)
  ) {
    items.push(item);
  }
  if (items.length === 0) return plainText(content.replace(/<[^<>]*>/g, ''));
  if (container === 'alt') {
    const preferred = items.find((item) => item.attributes.includes('xml:lang="x-default"'));
    return plainText((preferred ?? items[0]).content);
  }
  return items.map((item) => plainText(item.content)).join(container === 'bag' ? ', ' : '; ');
}

/** Reads a property from an attribute, as in the short form of a packet. */
function attributeValue(packet: string, property: string): string {
  return plainText(attributePattern(property).exec(packet)?.[1] ?? '');
}

function attributePattern(property: string): RegExp {
  return new RegExp(`\\s${property}="([^"]*)"`);
}

const entities = [
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
  ['&apos;', "'"],
  ['&amp;', '&'],
] as const;

function plainText(xml: string): string {
  const text = xml.replace(/&#(?:x([0-9a-f]{1,8})|([0-9]{1,10}));/gi, (reference, hex, decimal) => {
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : reference;
  });
  return entities.reduce((result, [entity, character]) => result.replaceAll(entity, character), text).trim();
}
