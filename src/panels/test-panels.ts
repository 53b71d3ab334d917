import { onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import '../styles/base.css';
import type { App } from '../core/app';
import { Dock } from '../core/dock/dock';
import { createLayoutGroup, createLayoutRow } from '../core/dock/layout';
import { buildElement } from '../core/ui/element';
import { createEditorApp } from '../waveform/commands/test-app';
import { registerEditorPanels } from './registration';

/** Creates an App on the page with these panels side by side. Without `editor`, an empty panel takes its place. */
export async function createAppWithPanels(...ids: string[]): Promise<App> {
  await page.viewport(1000, 500);
  const app = createEditorApp();
  registerEditorPanels(app);
  if (!ids.includes('editor')) {
    app.registerPanel({ id: 'editor', title: 'Editor', create: () => ({ el: buildElement('div') }) });
    ids.push('editor');
  }
  const root = buildElement('main', { style: { width: '1000px', height: '500px' } });
  document.body.append(root);
  app.dock = new Dock(app, root);
  app.dock.setLayout(createLayoutRow(ids.map((id) => createLayoutGroup([id]))));
  onTestFinished(() => {
    if (app.engine.playing) app.stop();
    root.remove();
  });
  return app;
}

export function nextFrame(): Promise<unknown> {
  return new Promise(requestAnimationFrame);
}
