import type { App, LayoutMode } from '../app';
import { Dock } from '../dock/dock';
import type { LayoutNode } from '../dock/layout';
import { restoreSliders } from '../ui/controls/restored-sliders';
import { buildElement } from '../ui/element';
import { oncePerFrame } from '../ui/frames';
import { isTextField } from '../ui/text-keys';
import { announce } from '../ui/toast';
import { createAppBar } from './app-bar';
import { acceptDroppedFiles } from './drop-files';
import { holdForMenu } from './hold-for-menu';
import { handleGlobalKeyDown, keepFocusFromButtons } from './keyboard';
import { recoverLostFocus } from './lost-focus';
import { leadToMenus } from './menu-key';
import './mount.css';
import { createStatusBar } from './status-bar';
import { createToolbar } from './toolbar';

const afterTapMs = 300;

/** Builds the window in the container and makes it live. Called once; the window lasts as long as the page. */
export function mountShell(app: App, container: HTMLElement): void {
  const rows = [createAppBar(app), createToolbar(app), createStatusBar(app)];
  const [appBar, toolbar, statusBar] = rows.map(({ el }) => el);
  const main = buildElement('main.workspace', { 'aria-label': 'Workspace' });
  container.append(appBar, toolbar, main, statusBar);
  // Behind the window, its one pixel would make the page longer than the screen.
  document.body.prepend(
    buildElement('div#live-region.visually-hidden', { 'aria-live': 'polite', 'aria-atomic': 'true' }),
  );

  const recoverFocus = recoverLostFocus(app, container);
  const refresh = () => {
    for (const row of rows) row.update();
    recoverFocus();
  };
  const refreshSoon = oncePerFrame(refresh);
  app.on('active', refreshSoon);
  app.on('documents', refreshSoon);
  app.on('tool', refreshSoon);
  app.on('prefs', refreshSoon);
  app.on('transport', refreshSoon);
  app.on('status', refreshSoon);
  app.on('clipboard', refreshSoon);
  app.on('workspace', refreshSoon);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && kind !== 'view' && kind !== 'cursor') refreshSoon();
  });

  const dock = new Dock(app, main);
  app.dock = dock;
  dock.on('change', () => app.saveLayout());
  let width = 0;
  let height = 0;
  /** How the panels stood in each layout, for when a phone or tablet is turned back. */
  const layouts = new Map<string, LayoutNode>();
  const layoutName = () => `${app.layoutMode} ${app.lowWindow}`;
  /** The keyboard of a phone or tablet takes half of the window's height for as long as someone types. */
  const makeRoomToType = (): boolean => {
    const { activeElement: field, documentElement: root } = document;
    const types = innerWidth === width && innerHeight < height && isTextField(field);
    root.toggleAttribute('data-typing', types);
    for (const group of document.querySelectorAll('.panel-group')) {
      group.toggleAttribute('data-typed-in', types && group.contains(field));
    }
    if (types) field.scrollIntoView({ block: 'nearest' });
    return types;
  };
  const fitLayout = () => {
    if (makeRoomToType()) return;
    width = innerWidth;
    height = innerHeight;
    const low = isLowWindow(width, height);
    const fitting = layoutModeForWidth(width);
    const mode = low && fitting === 'tablet' ? 'phone' : fitting;
    if (mode === app.layoutMode && low === app.lowWindow && dock.groups.length > 0) return;
    if (dock.groups.length > 0) layouts.set(layoutName(), dock.layout);
    // The mode comes first: the dock reports its new layout at once, and only desktop layouts are kept.
    app.layoutMode = mode;
    app.lowWindow = low;
    document.documentElement.dataset.layout = mode;
    document.documentElement.toggleAttribute('data-low', low);
    const earlier = mode === 'desktop' ? undefined : layouts.get(layoutName());
    dock.setLayout(earlier ?? app.currentLayout());
    refreshSoon();
  };
  fitLayout();
  addEventListener('resize', fitLayout);
  // A tap beside a field takes the focus away at once, and is still meant for what lies there.
  for (const change of ['focusin', 'focusout'])
    addEventListener(change, () => setTimeout(makeRoomToType, afterTapMs));

  addEventListener('keydown', (event) => handleGlobalKeyDown(app, event));
  leadToMenus(app, appBar);
  keepFocusFromButtons(container);
  holdForMenu();
  restoreSliders();
  addEventListener('beforeunload', (event) => {
    if (app.recording || app.documents.some((document) => document.dirty)) event.preventDefault();
  });
  acceptDroppedFiles(app);
  refresh();
  announce('Quavelle ready');
}

function layoutModeForWidth(width: number): LayoutMode {
  if (width < 700) return 'phone';
  return width < 1100 ? 'tablet' : 'desktop';
}

/** A phone held sideways, or a laptop at twice the usual zoom. */
function isLowWindow(width: number, height: number): boolean {
  return height < 540 && width > height;
}
