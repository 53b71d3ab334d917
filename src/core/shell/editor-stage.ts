import type { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import type { AppDocument, EditorView } from '../documents/document';
import { buildElement } from '../ui/element';
import { oncePerFrame } from '../ui/frames';
import { mainMenuSelector } from '../ui/menu';
import './editor-stage.css';
import { createEmptyStage } from './empty-stage';
import { createTransportBar } from './transport-bar';

/**
 * The editor panel: the active document's view above the transport bar, and the one redraw loop of the
 * editors. The loop runs by itself while audio plays or is recorded; else it draws when asked to. `strip` stands
 * between the two.
 */
export function createEditorPanel(app: App, strip?: HTMLElement): PanelInstance {
  const stage = buildElement('div.editor-stage');
  const bar = createTransportBar(app);
  const updateBar = oncePerFrame(bar.update);
  const views = new Map<AppDocument, EditorView>();
  let onStage: EditorView | null = null;
  let visible = false;
  let framePending = false;

  function viewOf(document: AppDocument): EditorView | null {
    const known = views.get(document);
    // While a document closes it is still the active one; it must not get a second view.
    if (known || !app.documents.includes(document)) return known ?? null;
    const view = app.documentKinds.get(document.kind)?.view?.(app, document);
    if (!view) return null;
    views.set(document, view);
    document.once('close', () => {
      views.delete(document);
      if (view === onStage) clearStage();
      view.destroy();
    });
    return view;
  }

  function clearStage(): void {
    onStage = null;
    stage.replaceChildren();
  }

  function showActive(): void {
    const view = app.currentView ?? null;
    if (view !== onStage || !stage.firstChild) {
      onStage?.hide?.();
      onStage = view;
      stage.replaceChildren(view?.el ?? createEmptyStage(app));
      if (visible) view?.show?.();
      // The wheel may turn over it before the next display frame, when it already has to know how wide it is.
      view?.layout?.();
      // What had the focus may just have left the stage, or be the menu by which the document was opened.
      const { activeElement, body } = document;
      if (activeElement === body || activeElement?.closest(mainMenuSelector)) view?.focus();
    }
    updateBar();
    requestRender();
  }

  function requestRender(): void {
    if (framePending || !visible) return;
    framePending = true;
    requestAnimationFrame(drawFrame);
  }

  function drawFrame(): void {
    framePending = false;
    if (!visible) return;
    onStage?.frame();
    bar.tick();
    if (app.engine.playing || app.recording) requestRender();
  }

  Object.defineProperty(app, 'currentView', { get: () => app.active && viewOf(app.active) });
  app.requestRender = requestRender;
  app.on('active', showActive);
  app.on('transport', () => {
    updateBar();
    requestRender();
  });
  app.on('prefs', updateBar);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && kind !== 'view') updateBar();
  });

  return {
    el: buildElement('div.editor-panel', stage, strip, bar.el),
    show() {
      if (visible) return;
      visible = true;
      onStage?.show?.();
      showActive();
    },
    hide() {
      visible = false;
      onStage?.hide?.();
    },
    focus() {
      if (onStage) onStage.focus();
      else stage.querySelector('button')?.focus({ preventScroll: true });
    },
  };
}
