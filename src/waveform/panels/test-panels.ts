/*
 * Sets up a page for panel tests: an editor app whose dock shows the given panels in a row, with
 * the editor last. Cleanup is registered with the running test, so call it from within one.
 */
import { onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import '../../styles/base.css';
import type { App } from '../../core/app';
import { Dock } from '../../core/dock/dock';
import { createLayoutGroup, createLayoutRow } from '../../core/dock/layout';
import { buildElement } from '../../core/ui/element';
import { createEditorApp } from '../commands/test-app';

/** A real App on the page with these panels and the editor side by side. */
export async function createAppWithPanels(...ids: string[]): Promise<App> {
  await page.viewport(1000, 500);
  const app = createEditorApp();
  const root = buildElement('main', { style: { width: '1000px', height: '500px' } });
  document.body.append(root);
  app.dock = new Dock(app, root);
  app.dock.setLayout(createLayoutRow([...ids, 'editor'].map((id) => createLayoutGroup([id]))));
  // Playback stops while the panels are still on the page.
  onTestFinished(() => {
    if (app.engine.playing) app.stop();
    root.remove();
  });
  return app;
}

/**
 * Frame callbacks requested earlier for the same frame have run by the time this resolves.
 */
export function nextFrame(): Promise<unknown> {
  return new Promise(requestAnimationFrame);
}
