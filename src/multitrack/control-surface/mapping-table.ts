import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import type { ControlSurface } from './control-surface';
import {
  type ControlMappings,
  learnActions,
  mapControl,
  mappedControl,
  unmapAction,
} from './learned-controls';
import { describeMappingKey } from './midi-message';
import type { ControlSurfaceSettings } from './settings';

/** A table of actions, to which the user can map controls by moving them (MIDI learn). */
export function buildMappingTable(
  surface: ControlSurface,
  store: (mappings: ControlMappings) => void,
): { el: HTMLElement; refresh(settings: ControlSurfaceSettings): void } {
  let settings: ControlSurfaceSettings;
  /** The action that is being learned. */
  let learningAction: string | null = null;

  async function learn(action: string): Promise<void> {
    if (learningAction === action) return surface.cancelLearn();
    const moved = surface.learn({ notes: action.startsWith('cmd:') });
    learningAction = action;
    refresh(settings);
    const key = await moved;
    if (learningAction === action) learningAction = null;
    if (key) store(mapControl(settings.mappings, key, action));
    else refresh(settings);
  }

  const rows = learnActions.map(([action, label]) => {
    const control = buildElement('td');
    const learnButton = buildElement('button.button', { type: 'button', onclick: () => learn(action) });
    const clearButton = buildIconButton('x', `Clear ${label}`, {
      title: 'Clear',
      onclick: () => store(unmapAction(settings.mappings, action)),
    });
    const el = buildElement(
      'tr',
      buildElement('td', label),
      control,
      buildElement('td', buildElement('div.field', learnButton, clearButton)),
    );
    const refreshRow = () => {
      const key = mappedControl(settings.mappings, action);
      const text = learningAction === action ? 'Move a control...' : 'Learn';
      control.textContent = key ? describeMappingKey(key) : 'Not assigned';
      learnButton.textContent = text;
      learnButton.ariaLabel = `${text} ${label}`;
      learnButton.disabled = !settings.enabled;
      clearButton.disabled = !key;
    };
    return { el, refresh: refreshRow };
  });

  function refresh(newSettings: ControlSurfaceSettings): void {
    settings = newSettings;
    for (const row of rows) row.refresh();
  }

  const headings = ['Action', 'Control', ''].map((heading) => buildElement('th', heading));
  const el = buildElement(
    'table',
    buildElement('tr', headings),
    rows.map((row) => row.el),
  );
  return { el, refresh };
}
