import type { App } from '../../core/app';
import { type AssistantTask, assistantTaskItems, audioTypes } from '../../session/assistant/choices';
import {
  assignAssistantType,
  changeSetting,
  clearAssistantTypes,
  setAssistantValue,
  updateAssistantSettings,
} from '../../session/assistant/clips';
import { defaultAssistantSettings } from '../../session/assistant/defaults';
import type { SettingPath } from '../../session/assistant/setting-path';
import type { AudioType, SoundAssistantSettings } from '../../session/assistant/settings';
import type { FilePreview } from './preview';
import { assistantTarget, type FileTarget, setFileAssistantSettings } from './target';

/** Changes the settings of the selected clips, as undo steps of their session, or those of the active file. */
export class AssistantEdits {
  readonly #app: App;
  readonly #preview: FilePreview;
  /** Called when the settings of a file have changed. Sessions emit events for their clips. */
  readonly #onFileChange: () => void;

  constructor(app: App, preview: FilePreview, onFileChange: () => void) {
    this.#app = app;
    this.#preview = preview;
    this.#onFileChange = onFileChange;
  }

  assign(type: AudioType): void {
    const target = assistantTarget(this.#app);
    if (target.mode === 'file') this.setFile(target, defaultAssistantSettings(type));
    else if (target.mode === 'session') {
      const { doc, ids } = target;
      doc.apply(`Assign ${typeLabel(type)} Type`, assignAssistantType(doc.state, ids, type));
    }
  }

  clear(): void {
    const target = assistantTarget(this.#app);
    if (target.mode === 'file') this.setFile(target, null);
    else if (target.mode === 'session') {
      const { doc, ids } = target;
      doc.apply('Clear Audio Type', clearAssistantTypes(doc.state, ids));
    }
  }

  /** With `moving`, all changes are merged into one undo step, until `endGesture`. */
  set(path: SettingPath, value: unknown, { moving = false } = {}): void {
    const target = assistantTarget(this.#app);
    if (target.mode === 'file' && target.settings) {
      this.setFile(target, changeSetting(target.settings, path, value));
    } else if (target.mode === 'session' && target.type) {
      const { doc, ids, type } = target;
      const { label } = assistantTaskItems[path[0] as AssistantTask];
      const state = setAssistantValue(doc.state, ids, type, path, value);
      doc.apply(`Sound Assistant: ${label}`, state, moving ? { coalesce: `sa:${path.join('.')}` } : {});
    }
  }

  endGesture(): void {
    const target = assistantTarget(this.#app);
    if (target.mode === 'session') target.doc.endGesture();
  }

  update(label: string, change: (settings: SoundAssistantSettings) => SoundAssistantSettings): void {
    const target = assistantTarget(this.#app);
    if (target.mode === 'file' && target.settings) this.setFile(target, change(target.settings));
    else if (target.mode === 'session') {
      const { doc, ids } = target;
      doc.apply(label, updateAssistantSettings(doc.state, ids, change));
    }
  }

  setFile({ doc }: Pick<FileTarget, 'doc'>, settings: SoundAssistantSettings | null): void {
    setFileAssistantSettings(doc, settings);
    this.#preview.update(doc);
    this.#onFileChange();
  }
}

export function typeLabel(type: AudioType): string {
  return audioTypes.find(({ id }) => id === type)!.label;
}
