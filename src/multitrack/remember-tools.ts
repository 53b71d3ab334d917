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
    const wanted = tools.get(document.kind);
    if (wanted && wanted !== app.tool && app.toolAvailable(wanted)) app.setTool(wanted);
    else if (!app.toolAvailable(app.tool)) app.setTool(isSession(document) ? 'move' : 'time');
  });
}
