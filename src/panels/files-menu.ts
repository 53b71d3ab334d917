import type { App } from '../core/app';
import type { MenuEntry } from '../core/ui/menu-items';
import { fileListColumns, readFileSort, readHiddenFileColumns } from './file-list';

/** The menu of the Files panel: file commands, columns and preview options. */
export function filesMenu({ loop, prefs }: App): MenuEntry[] {
  const hidden = readHiddenFileColumns(prefs);
  const toggleColumn = (id: string) => {
    if (!hidden.delete(id)) hidden.add(id);
    prefs.set('filesHiddenColumns', [...hidden]);
  };
  const showsPreview = prefs.get('filesPreviewBar');
  const playsAtOnce = prefs.get('filesAutoPlay');
  return [
    'file.open',
    { id: 'file.import', label: 'Import File...' },
    { id: 'file.newAudio', label: 'New Audio File...' },
    { id: 'mt.insertFiles', label: 'Insert into Multitrack Session' },
    'file.close',
    'file.closeAll',
    '-',
    {
      label: 'Columns',
      submenu: fileListColumns.slice(1).map(({ id, label }) => ({
        label,
        checked: !hidden.has(id),
        run: () => toggleColumn(id),
      })),
    },
    {
      label: 'Sort by Open Order',
      enabled: readFileSort(prefs) !== null,
      run: () => prefs.set('filesSort', null),
    },
    '-',
    {
      label: 'Show Preview Transport',
      checked: showsPreview,
      run: () => prefs.set('filesPreviewBar', !showsPreview),
    },
    { label: 'Auto-Play', checked: playsAtOnce, run: () => prefs.set('filesAutoPlay', !playsAtOnce) },
    { label: 'Loop Playback', checked: loop, run: ({ commands }) => commands.run('transport.loop') },
  ];
}
