import { openContextMenu } from '../../core/ui/menu';
import type { MenuEntry } from '../../core/ui/menu-items';
import type { WaveformView } from './waveform-view';

// biome-ignore format: a line holds what belongs together in the menu
const entries: readonly MenuEntry[] = [
  'edit.cut', 'edit.copy', 'edit.copyToNew', 'edit.paste', 'edit.mixPaste', 'edit.delete', 'edit.crop',
  '-',
  'marker.add', 'marker.addRange',
  '-',
  'edit.insertIntoSession', 'file.saveSelectionAs',
  '-',
  'fx.captureNoisePrint', 'fx.autoHeal', 'fx.silence', 'fx.normalize', 'fx.amplify',
  '-',
  'edit.selectAll', 'edit.selectView', 'edit.deselect',
];

/** Opens the context menu of the lanes at the pointer. */
export function openLaneMenu({ app }: WaveformView, { clientX, clientY }: MouseEvent): void {
  openContextMenu(app, entries, clientX, clientY, 'Waveform context menu');
}
