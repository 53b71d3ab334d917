import { expect, test } from 'vitest';
import type { AppDocument } from '../core/documents/document';
import type { SessionDocument } from '../session/document';
import { sessionOnlyMedia, unusedMediaDocuments } from './session-media';

const audio = (id: string) => ({ kind: 'audio', id }) as AppDocument;

/** A session whose clips use these documents. Its pool also contains an unused one. */
function session(...played: string[]): SessionDocument {
  const pool = new Map([...played, 'left'].map((docId) => [`source of ${docId}`, { channels: [], docId }]));
  const usedSources = new Set(played.map((docId) => `source of ${docId}`));
  return { kind: 'session', id: 's', pool, usedSources } as unknown as SessionDocument;
}

test('a file belongs to every session whose clips use it', () => {
  const [song, other] = [session('a', 'b'), session('b')];
  const documents = [...['a', 'b', 'c', 'left'].map(audio), song, other];
  const ids = (found: AppDocument[]) => found.map(({ id }) => id);
  expect(ids(unusedMediaDocuments(documents))).toEqual(['c', 'left']);
  expect(ids(sessionOnlyMedia(documents, song))).toEqual(['a']);
  expect(ids(sessionOnlyMedia(documents, other))).toEqual([]);
});
