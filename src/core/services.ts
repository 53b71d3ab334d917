import type { NoticeOptions } from './app';
import type { AppDocument, DocumentChange, EditorView } from './documents/document';

/**
 * What features hang on the App for each other. Every member is optional: a feature may be absent, so
 * readers test for it. A feature declares its own members beside the code that sets them:
 *
 *     declare module './services' {
 *       interface AppServices { recorder?: Recorder }
 *     }
 */
export interface AppServices {
  /** Asks for one redraw of the editor at the next display frame. */
  requestRender?(): void;
  /** The active document's view on the editor stage. */
  currentView?: EditorView | null;
  /** Who is signed in, for the end of the app bar. */
  createAccountButton?(): HTMLElement;
}

/** What the App announces. Features that announce something of their own declare it likewise. */
export interface AppEvents {
  /** A document was added, activated or closed. */
  documents: [];
  active: [document: AppDocument | null];
  'doc-change': [document: AppDocument, change: DocumentChange];
  /** A setting changed, after the App's own reactions. */
  prefs: [key: string];
  /** "playing", "stopped", "paused", "recording", or "metering" when only the input was switched. */
  transport: [state: string];
  status: [text: string, temporary: boolean];
  notice: [message: string, options: NoticeOptions];
  clipboard: [];
  workspace: [name: string];
  tool: [id: string];
}
