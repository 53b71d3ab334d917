import type { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import {
  type ButtonEntry,
  type CommandButtonOptions,
  commandButtonRow,
  refreshCommandButtons,
  updateShortcutLabel,
} from '../shell/command-buttons';
import { createEditorSwitch, displayButtons, toolButtons } from '../shell/tool-buttons';
import { transportButtonBar } from '../shell/transport-buttons';
import { redrawWhileShown } from '../ui/animation-frames';
import { buildElement } from '../ui/element';
import './button-panels.css';

const buttonLook: CommandButtonOptions = { size: 18, className: 'tool-panel-btn' };

const zoomPanelButtons: readonly ButtonEntry[] = [
  ['view.zoomInAmp', 'zoom-in-amp', 'Zoom In (Amplitude)'],
  ['view.zoomOutAmp', 'zoom-out-amp', 'Zoom Out (Amplitude)'],
  ['view.zoomInTime', 'zoom-in-time', 'Zoom In (Time)'],
  ['view.zoomOutTime', 'zoom-out-time', 'Zoom Out (Time)'],
  ['view.zoomInFreq', 'zoom-in-freq', 'Zoom In (Frequency)'],
  ['view.zoomOutFreq', 'zoom-out-freq', 'Zoom Out (Frequency)'],
  ['view.zoomFull', 'zoom-full', 'Zoom Out Full (All Axes)'],
  ['view.zoomSelection', 'zoom-selection', 'Zoom to Selection'],
  ['view.zoomInPoint', 'zoom-in-point', 'Zoom In at In Point'],
  ['view.zoomOutPoint', 'zoom-out-point', 'Zoom In at Out Point'],
];

export function createZoomPanel(app: App): PanelInstance {
  const { list, update } = commandButtonRow(app, zoomPanelButtons, buttonLook);
  const { redraw, show, hide } = redrawWhileShown(() => {
    update();
    for (const button of list) {
      const id = button.dataset.command!;
      updateShortcutLabel(app, button, app.commands.label(id), id);
    }
  });
  app.on('active', redraw);
  app.on('prefs', redraw);
  app.on('tool', redraw);
  app.on('documents', redraw);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && kind !== 'cursor') redraw();
  });
  return { el: buttonRow('toolbar', 'Zoom', list), show, hide };
}

export function createTransportPanel(app: App): PanelInstance {
  const { list, update } = transportButtonBar(app, buttonLook);
  const { redraw, show, hide } = redrawWhileShown(update);
  app.on('active', redraw);
  app.on('transport', redraw);
  app.on('prefs', redraw);
  app.on('documents', redraw);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && kind !== 'view') redraw();
  });
  return { el: buttonRow('toolbar', 'Transport', list), show, hide };
}

/** A panel with the editor switch, the tools and the displays of the toolbar. */
export function createToolsPanel(app: App): PanelInstance {
  const editors = createEditorSwitch(app, (name) => `${name} Editor`);
  const tools = commandButtonRow(app, toolButtons, buttonLook).list;
  const displays = commandButtonRow(app, displayButtons, buttonLook).list;
  const { redraw, show, hide } = redrawWhileShown(() => {
    editors.update();
    refreshCommandButtons(app, [...tools, ...displays]);
  });
  app.on('active', redraw);
  app.on('tool', redraw);
  app.on('prefs', redraw);
  app.on('documents', redraw);
  const el = buildElement('div.tools-panel', [
    editors.el,
    buttonRow('toolbar', 'Tools', tools),
    buttonRow('group', 'Display', displays),
  ]);
  return { el, show, hide };
}

function buttonRow(role: string, label: string, buttons: HTMLElement[]): HTMLElement {
  return buildElement('div.button-row', { role, 'aria-label': label }, buttons);
}
