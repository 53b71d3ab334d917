import type { NoticeOptions } from './app';
import type { AppDocument, DocumentChange, EditorView } from './documents/document';

/**
 * Services that features attach to the App for each other. Every member is optional, since its feature may be absent.
 * A feature declares its members beside the code that sets them:
 *
 *     declare module './services' {
 *       interface AppServices { recorder?: Recorder }
 *     }
 */
export interface AppServices {
  /** Requests a redraw of the editor at the next display frame. */
  requestRender?(): void;
  /** The active document's view on the editor stage. */
  currentView?: EditorView | null;
  /** Creates the button of the signed-in user at the end of the app bar. */
  createAccountButton?(): HTMLElement;
}

/** The events of the App. Features declare their own in the same way. */
export interface AppEvents {
  /** A document was added, activated or closed. */
  documents: [];
  active: [document: AppDocument | null];
  'doc-change': [document: AppDocument, change: DocumentChange];
  /** A setting has changed, and the App itself has applied it. */
  prefs: [key: string];
  /** "playing", "stopped", "paused", "recording", or "metering" when only the input was switched. */
  transport: [state: string];
  status: [text: string, temporary: boolean];
  notice: [message: string, options: NoticeOptions];
  clipboard: [];
  workspace: [name: string];
  tool: [id: string];
}
