import type { App } from '../app';
import { Dock } from '../dock/dock';
import { oncePerFrame } from '../ui/animation-frames';
import { revertCancelledSliders } from '../ui/controls/cancelled-sliders';
import { buildElement } from '../ui/element';
import { announce } from '../ui/toast';
import { createAppBar } from './app-bar';
import { preventButtonFocus } from './button-focus';
import { preventClickThrough } from './click-through';
import { acceptDroppedFiles } from './drop-files';
import { fitLayoutToWindow } from './fit-layout';
import { handleGlobalKeyDown } from './keyboard';
import { openMenuOnLongPress } from './long-press-menu';
import { recoverLostFocus } from './lost-focus';
import { focusMenusOnF6, keepBrowserMenuClosed } from './menu-key';
import './mount.css';
import { createStatusBar } from './status-bar';
import { createToolbar } from './toolbar';

/** Builds the user interface in a container. Called once. */
export function mountShell(app: App, container: HTMLElement): void {
  const rows = [createAppBar(app), createToolbar(app), createStatusBar(app)];
  const [appBar, toolbar, statusBar] = rows.map(({ el }) => el);
  const main = buildElement('main.workspace', { 'aria-label': 'Workspace' });
  container.append(appBar, toolbar, main, statusBar);
  // The live region for screen readers comes first in the page: below the window, its height of one pixel would make
  // the page scroll.
  document.body.prepend(
    buildElement('div#live-region.visually-hidden', { 'aria-live': 'polite', 'aria-atomic': 'true' }),
  );

  const recoverFocus = recoverLostFocus(app, container);
  const refresh = () => {
    for (const row of rows) row.update();
    recoverFocus();
  };
  const refreshSoon = oncePerFrame(refresh);
  const shown = [
    'active',
    'documents',
    'tool',
    'prefs',
    'transport',
    'status',
    'clipboard',
    'workspace',
  ] as const;
  for (const event of shown) app.on(event, refreshSoon);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && kind !== 'view' && kind !== 'cursor') refreshSoon();
  });

  const dock = new Dock(app, main);
  app.dock = dock;
  dock.on('change', () => app.saveLayout());
  fitLayoutToWindow(app, dock, refreshSoon);

  addEventListener('keydown', (event) => handleGlobalKeyDown(app, event));
  focusMenusOnF6(app, appBar);
  keepBrowserMenuClosed();
  preventClickThrough();
  preventButtonFocus(container);
  openMenuOnLongPress();
  revertCancelledSliders();
  addEventListener('beforeunload', (event) => {
    if (app.recording || app.documents.some((document) => document.hasUnsavedChanges)) event.preventDefault();
  });
  acceptDroppedFiles(app);
  refresh();
  announce('Quavelle ready');
}
