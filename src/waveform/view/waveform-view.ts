import type { App } from '../../core/app';
import type { EditorView } from '../../core/document';
import { buildElement } from '../../core/ui/element';
import type { AudioDocument } from '../audio-document';
import type { ViewExtension, ViewLayer } from './layer';

/** The editor view of an audio document. */
export class WaveformView implements EditorView {
  /** Attached to every view when it is made. Features push theirs at start-up. */
  static readonly extensions: ViewExtension[] = [];

  readonly el = buildElement('div.waveform-view');
  readonly surface = buildElement('div.lanes', { tabIndex: 0 });
  readonly layers: ViewLayer[] = [];
  readonly app: App;
  readonly doc: AudioDocument;

  constructor(app: App, doc: AudioDocument) {
    this.app = app;
    this.doc = doc;
    this.el.append(this.surface);
    for (const extension of WaveformView.extensions) extension.attach(this);
  }

  frame(): void {}

  focus(): void {
    this.surface.focus({ preventScroll: true });
  }

  destroy(): void {}
}
