import type { App } from '../app';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import './drop-files.css';

/** Opens files by drag and drop anywhere on the window, and shows a hint while they are dragged over it. */
export function acceptDroppedFiles(app: App): void {
  const hint = buildElement('div.drop-hint', { hidden: true }, [
    createIcon('download', 28),
    'Drop audio files to open them',
  ]);
  document.body.append(hint);
  let depth = 0;

  const moveBy = (step: number) => (event: DragEvent) => {
    if (!carriesFiles(event)) return;
    depth = Math.max(0, depth + step);
    hint.hidden = depth === 0;
  };
  addEventListener('dragenter', moveBy(1));
  addEventListener('dragleave', moveBy(-1));
  addEventListener('dragover', (event) => {
    if (!carriesFiles(event)) return;
    // An element that accepts the files itself shows its own drop position.
    hint.hidden = event.defaultPrevented;
    event.preventDefault();
  });
  addEventListener('drop', (event) => {
    depth = 0;
    hint.hidden = true;
    if (!carriesFiles(event) || event.defaultPrevented) return;
    event.preventDefault();
    app.files?.openItems([...event.dataTransfer!.files]);
  });
}

function carriesFiles({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.includes('Files') ?? false;
}
