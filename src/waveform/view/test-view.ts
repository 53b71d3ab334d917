import { onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import '../../styles/base.css';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { createEditorApp, openAudio } from '../commands/test-app';
import type { WaveformView } from './waveform-view';

export { drag, press, touch } from '../../core/ui/test-pointer';

/** Creates an App with its editor panel on the page. The lanes are 1000 by 200 pixels. */
export async function createEditorOnPage(): Promise<App> {
  await page.viewport(1100, 400);
  const app = createEditorApp();
  const panel = await app.panels.get('editor')!.create(app);
  Object.assign(panel.el.style, {
    position: 'fixed',
    inset: '0 auto auto 0',
    width: '1060px',
    height: '304px',
  });
  document.body.append(panel.el);
  panel.show?.();
  onTestFinished(() => {
    panel.hide?.();
    panel.el.remove();
  });
  return app;
}

/** Opens audio and waits until it is drawn. Snapping is off, so that positions are exact. */
export async function showAudio(app: App, channels: SampleChannel[]) {
  app.prefs.set('snapping', false);
  const doc = openAudio(app, channels);
  const view = app.currentView as WaveformView;
  await nextFrames(2);
  return { doc, view };
}

export async function nextFrames(count = 1): Promise<void> {
  for (let i = 0; i < count; i++) await new Promise((resolve) => requestAnimationFrame(resolve));
}
