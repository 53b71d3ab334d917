import type { App } from '../core/app';
import { isSession } from '../core/session';

/** Remembers the selected tool for each kind of document. */
export function rememberTools(app: App): void {
  const tools = new Map([
    ['session', 'move'],
    ['audio', 'time'],
  ]);
  app.on('tool', (tool) => {
    if (app.active) tools.set(app.active.kind, tool);
  });
  app.on('active', (document) => {
    if (!document) return;
    const remembered = tools.get(document.kind);
    if (remembered && remembered !== app.tool && app.toolAvailable(remembered)) app.setTool(remembered);
    else if (!app.toolAvailable(app.tool)) app.setTool(isSession(document) ? 'move' : 'time');
  });
}
