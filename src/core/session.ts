import type { SessionDocument } from '../session/document';
import type { App } from './app';
import type { AppDocument } from './documents/document';

export function isSession(document: AppDocument | null): document is SessionDocument {
  return document?.kind === 'session';
}

export function activeSession({ active }: App): SessionDocument | null {
  return isSession(active) ? active : null;
}

/** Includes the extension of older versions. */
export function isSessionFileName(name: string): boolean {
  return /\.(qvsx|session\.json)$/i.test(name);
}
