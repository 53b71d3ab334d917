import type { Prefs } from '../prefs';
import { isRecord } from '../setting-validators';
import {
  createLayoutColumn,
  createLayoutGroup,
  createLayoutRow,
  type LayoutNode,
  readLayout,
} from './layout';

const panels = (ids: string, active?: string) => createLayoutGroup(ids.split(' '), active);
const row = (weights: number[], ...children: LayoutNode[]) => createLayoutRow(children, weights);
const column = (weights: number[], ...children: LayoutNode[]) => createLayoutColumn(children, weights);

/** The built-in workspaces in menu order. Each call creates a new layout tree. */
// biome-ignore format: the lines show how the panels lie
export const builtInWorkspaces = new Map<string, () => LayoutNode>([
  ['Arrange and Mix', () =>
    row([1, 3.6, 1.1],
      column([1.1, 1], panels('tracks files'), panels('trackPanner properties')),
      column([5, 1],
        panels('editor mixer', 'mixer'),
        row([3, 1.1, 1.2], panels('levels'), panels('time'), panels('transport'))),
      column([1.6, 1], panels('effects assistant'), panels('history events')))],
  ['Classic', () =>
    row([1, 4],
      column([1.3, 1], panels('files effects favorites'), panels('history markers playlist')),
      column([6, 1, 0.9],
        panels('editor mixer'),
        row([1.1, 1.2, 1, 1.3], panels('transport'), panels('zoom'), panels('time'), panels('selection')),
        panels('levels')))],
  ['Default', () =>
    row([427, 1473],
      column([295, 457, 160],
        panels('files favorites'),
        panels('media effects markers properties'),
        panels('history video')),
      column([5.6, 1],
        row([980, 482], panels('editor mixer'), panels('assistant')),
        row([1100, 365], panels('levels'), panels('selection'))))],
  ['Film Editing', () =>
    column([2.3, 2.8, 0.6],
      row([1.1, 2.4, 1.1], panels('files media markers'), panels('video'), panels('properties history effects')),
      panels('editor mixer'),
      row([3.4, 1], panels('levels'), panels('selection time')))],
  ['Film Mixing', () =>
    row([1.3, 3.2, 1.2],
      column([1, 1.1], panels('files media'), panels('video')),
      column([6, 1], panels('editor mixer'), panels('levels')),
      column([2.4, 1], panels('assistant properties'), panels('history markers')))],
  ['Loudness', () =>
    row([1, 3.4, 0.4],
      column([1.4, 1], panels('files effects favorites'), panels('amplitude history')),
      column([2.2, 1],
        panels('editor mixer'),
        row([1.6, 1.2, 1],
          panels('loudness'),
          panels('phaseAnalysis phase frequency'),
          column([1, 1], panels('time'), panels('selection')))),
      panels('levels'))],
  ['Mastering', () =>
    row([1, 3.4, 0.35],
      column([1.6, 1], panels('effects files'), panels('amplitude history events')),
      column([2.4, 1, 0.22],
        panels('editor mixer'),
        row([1.6, 1], panels('frequency'), panels('phaseAnalysis loudness')),
        panels('phase')),
      panels('levels'))],
  ['Multiple Monitors', () =>
    row([5, 1],
      column([9, 1], panels('editor mixer'), row([4, 1], panels('levels'), panels('selection'))),
      column([1, 1.2, 0.7],
        panels('files media favorites'),
        panels('effects markers properties'),
        panels('history video')))],
  ['Radio', () =>
    row([1, 3.6, 1.1],
      column([1, 1], panels('files media tracks'), panels('favorites markers playlist')),
      column([5, 1], panels('editor mixer'), row([3, 1], panels('levels'), panels('selection'))),
      column([2.6, 1], panels('assistant properties effects'), panels('trackPanner time')))],
  ['Restoration', () =>
    row([1.1, 3.6, 1.2],
      column([1.6, 1], panels('diagnostics effects'), panels('history markers')),
      column([5, 1],
        panels('editor mixer'),
        row([2.4, 1.3, 1], panels('levels'), panels('zoom'), panels('selection'))),
      column([1.3, 1], panels('frequency amplitude'), panels('properties events')))],
  ['Simple', () =>
    row([1, 4],
      column([1.6, 1], panels('files markers'), panels('history')),
      column([5, 1], panels('editor mixer'), row([1, 1, 2], panels('transport'), panels('time'), panels('levels'))))],
]);

/** The fixed layouts of narrow windows. In those that are low as well, all panels are in one group. */
// biome-ignore format: the lines show how the panels lie
export const fixedLayouts: Record<'phone' | 'tablet' | 'low', () => LayoutNode> = {
  tablet: () =>
    row([3, 1.15],
      column([6, 1], panels('editor mixer'), panels('levels')),
      column([1, 1],
        panels('files effects favorites media tracks'),
        panels('properties assistant markers history selection trackPanner'))),
  phone: () =>
    column([3, 1.5],
      panels('editor mixer'),
      panels('levels files effects markers history properties selection favorites assistant media tracks trackPanner')),
  low: () =>
    panels('editor mixer levels files effects markers history properties selection favorites assistant media tracks trackPanner'),
};

/** Returns the valid stored layouts by workspace name. */
export function readLayouts(stored: unknown): Map<string, LayoutNode> {
  const layouts = new Map<string, LayoutNode>();
  for (const [name, value] of Object.entries(isRecord(stored) ? stored : {})) {
    const layout = readLayout(value);
    if (layout) layouts.set(name, layout);
  }
  return layouts;
}

const layoutVersion = 2;

/**
 * Runs once at start-up. Resets layouts of built-in workspaces that are older than version 2, unless the user has saved
 * them.
 */
export function migrateLayouts(prefs: Prefs): void {
  if (prefs.get('layoutVersion') === layoutVersion) return;
  const saved = readLayouts(prefs.get('savedLayouts'));
  const layouts = Object.entries(prefs.get('layouts'));
  const kept = layouts.filter(([name]) => !builtInWorkspaces.has(name) || saved.has(name));
  if (kept.length < layouts.length) prefs.set('layouts', Object.fromEntries(kept));
  const workspace = prefs.get('workspace');
  if (!builtInWorkspaces.has(workspace) && !readLayouts(prefs.get('customWorkspaces')).has(workspace)) {
    prefs.set('workspace', 'Default');
  }
  prefs.set('layoutVersion', layoutVersion);
}
