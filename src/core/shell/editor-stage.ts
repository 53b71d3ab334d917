import type { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import type { AppDocument, EditorView } from '../documents/document';
import { oncePerFrame } from '../ui/animation-frames';
import { buildElement } from '../ui/element';
import { mainMenuSelector } from '../ui/menu';
import './editor-stage.css';
import { createEmptyStage } from './empty-stage';
import { createTransportBar } from './transport-bar';

/**
 * The editor panel: the view of the active document, the transport bar, and the render loop of all editors. The loop
 * runs continuously during playback and recording, and otherwise on request. `strip` is an element between view and
 * transport bar.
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
    // A document that is being closed is still the active one, and must not get a second view.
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
      // Wheel events may come before the next display frame, and need the width of the view.
      view?.layout?.();
      // The element with the focus may have been removed, or be the menu that opened the document.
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
