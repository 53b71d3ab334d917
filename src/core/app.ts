import type { AudioEngine } from '../engine/engine';
import type { ChainEntry } from '../engine/mix/chain';
import type { CommandArguments } from './command';
import { CommandRegistry } from './commands';
import type { Dock } from './dock/dock';
import type { LayoutNode } from './dock/layout';
import type { PanelDefinition } from './dock/panel';
import { panelCommand } from './dock/panel-commands';
import { builtInWorkspaces, fixedLayouts, migrateLayouts, readLayouts } from './dock/workspaces';
import type { AppDocument, DocumentKind } from './documents/document';
import { Emitter } from './emitter';
import { Prefs } from './prefs';
import { installTheme } from './prefs/theme';
import type { AppEvents, AppServices } from './services';
import { Transport } from './transport';
import { askSaveChanges } from './ui/dialog';
import { openPopupMenu, type PopupMenuOptions } from './ui/menu';
import type { MenuItem } from './ui/menu-items';
import { formatTimeText, parseTimeText, type TimeOptions } from './ui/time-format';
import { showToast } from './ui/toast';

export interface NoticeOptions {
  error?: boolean;
  /** Shown as long as an error, and logged as a warning. */
  warning?: boolean;
}

export type LayoutMode = 'phone' | 'tablet' | 'desktop';

export interface App extends AppServices {}

/**
 * The application: settings, commands, the engine, the open documents, and the registries through which features
 * attach.
 */
export class App extends Emitter<AppEvents> {
  readonly prefs: Prefs;
  readonly commands: CommandRegistry;
  readonly engine: AudioEngine;
  readonly transport: Transport;
  /** In opening order. */
  documents: AppDocument[] = [];
  active: AppDocument | null = null;
  tool = 'time';
  /** Tools that are available for every audio file. */
  readonly waveformTools = new Set(['time']);
  /** Functions of features that make further tools available. Each returns whether it enables a tool at the moment. */
  readonly toolProviders: ((tool: string, app: App) => boolean)[] = [];
  readonly clipboards: unknown[] = [null, null, null, null, null];
  clipboardIndex = 0;
  readonly panels = new Map<string, PanelDefinition>();
  readonly documentKinds = new Map<string, DocumentKind>();
  /** The effect chain that an open effect dialog previews on the active file. */
  previewFx: ChainEntry[] | null = null;
  dock: Dock | null = null;
  lastCommand: { id: string; args?: CommandArguments } | null = null;
  layoutMode: LayoutMode = 'desktop';
  /** Whether the window is low, as on a phone in landscape. The editor then gets all the height that it can have. */
  lowWindow = false;
  statusMessage = '';
  /** Open documents in the order of their last activation. */
  #activationOrder: readonly AppDocument[] = [];
  readonly #pendingCloses = new Map<AppDocument, Promise<boolean>>();

  constructor(engine: AudioEngine, prefs = new Prefs()) {
    super();
    this.prefs = prefs;
    this.commands = new CommandRegistry(this);
    this.engine = engine;
    prefs.on('unsaved', () => {
      this.notify('Settings cannot be stored in this browser. They last until you close the page.', {
        error: true,
      });
    });
    installTheme(prefs);
    migrateLayouts(prefs);
    prefs.on('change', (key) => {
      if (key === 'historyLimit') this.documents.forEach((document) => this.#limitHistory(document));
      this.emit('prefs', key);
    });
    engine.on('state', (state) => this.emit('transport', state));
    this.transport = new Transport(this);
  }

  /** Adds a panel and the command that opens and closes it, which the Window menu lists. */
  registerPanel(panel: PanelDefinition): void {
    this.panels.set(panel.id, panel);
    this.commands.register(panelCommand(panel));
  }

  registerDocumentKind(kind: string, definition: DocumentKind): void {
    this.documentKinds.set(kind, definition);
  }

  setTool(tool: string): void {
    this.tool = tool;
    this.emit('tool', tool);
  }

  toolAvailable(tool: string): boolean {
    if (tool === 'time') return true;
    const { tools } = (this.active && this.documentKinds.get(this.active.kind)) ?? {};
    return new Set(tools).has(tool) || this.toolProviders.some((provides) => provides(tool, this));
  }

  addDocument<Added extends AppDocument>(document: Added, { activate = true } = {}): Added {
    this.#limitHistory(document);
    this.documents = [...this.documents, document];
    document.on('change', (change) => this.emit('doc-change', document, change));
    this.emit('documents');
    if (activate) this.activate(document);
    return document;
  }

  /** The open document of a kind that was active last, else the first one that was opened. */
  lastActive(kind: string): AppDocument | undefined {
    const isOfKind = (document: AppDocument) => document.kind === kind;
    return this.#activationOrder.findLast(isOfKind) ?? this.documents.find(isOfKind);
  }

  activate(document: AppDocument | null): void {
    if (document === this.active || (document && !this.documents.includes(document))) return;
    if (this.engine.playing && !this.transport.recordedSession) this.stop();
    this.active = document;
    if (document)
      this.#activationOrder = [...this.#activationOrder.filter((other) => other !== document), document];
    this.previewFx = null;
    this.transport.pendingReturn = null;
    this.emit('active', document);
    this.emit('documents');
    this.syncGraph();
    if (document && this.dock && !this.dock.isVisible('editor'))
      this.dock.openPanel('editor', { focus: false });
  }

  /**
   * Closes a document, and asks first if it has unsaved changes. Resolves to false if it stays open. Without `force`,
   * another call meanwhile gets the same result.
   */
  async closeDocument(document: AppDocument | null, { force = false } = {}): Promise<boolean> {
    if (!document) return true;
    const pending = this.#pendingCloses.get(document);
    if (pending && !force) return pending;
    const closing = this.#close(document, force).finally(() => this.#pendingCloses.delete(document));
    this.#pendingCloses.set(document, closing);
    return closing;
  }

  isClosing(document: AppDocument): boolean {
    return this.#pendingCloses.has(document);
  }

  /** Returns `base` and `suffix`, with the first free number between them if a document already has that name. */
  uniqueName(base: string, suffix = ''): string {
    const names = new Set(this.documents.map((document) => document.name));
    let name = base + suffix;
    for (let number = 2; names.has(name); number++) name = `${base} ${number}${suffix}`;
    return name;
  }

  notify(message: string, options: NoticeOptions = {}): HTMLElement {
    this.emit('notice', message, options);
    return showToast(message, options);
  }

  /**
   * Shows a text in the status bar. Progress and the like are `temporary`: neither announced by screen readers nor
   * logged.
   */
  setStatus(text: string, { temporary = false } = {}): void {
    this.statusMessage = text;
    this.emit('status', text, temporary);
  }

  openMenu(items: readonly MenuItem[], options?: PopupMenuOptions) {
    return openPopupMenu(this, items, options);
  }

  /** The editing surface, which gets the focus when no other element needs it. */
  focusTarget(): HTMLElement | null {
    return this.currentView?.surface ?? null;
  }

  /** Moves the focus from a field to the editor, so that keys such as Space and Delete act on the audio again. */
  returnFocusToEditor(): void {
    // While the editor is behind another tab, such as the mixer, it can't take the focus, and the field would keep it.
    (document.activeElement as HTMLElement | null)?.blur();
    this.focusTarget()?.focus({ preventScroll: true });
  }

  timeOptions(): TimeOptions {
    const { prefs, active } = this;
    const { tempo, beatsPerBar } = active?.state ?? {};
    return {
      tempo: tempo ?? prefs.get('tempo'),
      beatsPerBar: beatsPerBar ?? prefs.get('beatsPerBar'),
      // A document's own tempo counts its beats, whatever their note value.
      beatNote: tempo === undefined ? prefs.get('beatNote') : 4,
      subdivisions: prefs.get('subdivisions'),
      fps: prefs.get('customFps'),
    };
  }

  formatTime(frames: number, rate = this.active?.sampleRate ?? 48000): string {
    return formatTimeText(frames, rate, this.prefs.get('timeFormat'), this.timeOptions());
  }

  /** Formats a duration. `formatTime` is for positions, which differ in bars and beats. */
  formatLength(frames: number, rate = this.active?.sampleRate ?? 48000): string {
    return formatTimeText(frames, rate, this.prefs.get('timeFormat'), {
      ...this.timeOptions(),
      isLength: true,
    });
  }

  /** Parses a position that was typed, in frames. NaN if it is no time. */
  parseTime(text: string, rate: number): number {
    return parseTimeText(text, rate, this.prefs.get('timeFormat'), this.timeOptions());
  }

  parseLength(text: string, rate: number): number {
    return parseTimeText(text, rate, this.prefs.get('timeFormat'), { ...this.timeOptions(), isLength: true });
  }

  get clipboard(): unknown {
    return this.clipboards[this.clipboardIndex];
  }

  set clipboard(content: unknown) {
    this.clipboards[this.clipboardIndex] = content;
    this.emit('clipboard');
  }

  currentLayout(): LayoutNode {
    if (this.layoutMode !== 'desktop') return fixedLayouts[this.lowWindow ? 'low' : this.layoutMode]();
    const name = this.prefs.get('workspace');
    for (const key of ['layouts', 'savedLayouts', 'customWorkspaces'] as const) {
      const layout = readLayouts(this.prefs.get(key)).get(name);
      if (layout) return structuredClone(layout);
    }
    return (builtInWorkspaces.get(name) ?? builtInWorkspaces.get('Default')!)();
  }

  setWorkspace(name: string, { reset = false } = {}): void {
    if (reset) {
      const layouts = { ...this.prefs.get('layouts') };
      delete layouts[name];
      this.prefs.set('layouts', layouts);
    }
    this.prefs.set('workspace', name);
    this.dock?.setLayout(this.currentLayout());
    this.emit('workspace', name);
  }

  /**
   * Stores the layout of the dock for the current workspace. Narrow windows have fixed layouts, which are not stored.
   */
  saveLayout(): void {
    if (this.layoutMode !== 'desktop' || !this.dock) return;
    const name = this.prefs.get('workspace');
    this.prefs.set('layouts', { ...this.prefs.get('layouts'), [name]: this.dock.layout });
  }

  workspaceNames(): string[] {
    const custom = readLayouts(this.prefs.get('customWorkspaces'));
    return [...new Set([...builtInWorkspaces.keys(), ...custom.keys()])];
  }

  get loop() {
    return this.transport.loop;
  }

  get canReturn() {
    return this.transport.canReturn;
  }

  get playhead() {
    return this.transport.playhead;
  }

  syncGraph() {
    this.transport.graphSync.sync();
  }

  play(options?: Parameters<Transport['play']>[0]) {
    return this.transport.play(options);
  }

  stop() {
    this.transport.stop();
  }

  togglePlay() {
    return this.transport.togglePlay();
  }

  /**
   * Ends a recording into the document and waits for a save under way, after which there may be nothing to ask about.
   * Asks again if there are edits made during the save.
   */
  async #close(document: AppDocument, force: boolean): Promise<boolean> {
    if ((await this.endRecordingInto?.(document, { force })) === false) return false;
    if (!force) await Promise.allSettled([document.saving, document.pendingEdit]);
    while (!force && document.hasUnsavedChanges && this.documents.includes(document)) {
      this.activate(document);
      const answer = await askSaveChanges(document.name);
      if (answer === null) return false;
      if (answer === 'discard') break;
      // Another file may have finished opening during the question, and have become active.
      this.activate(document);
      const saved = await this.commands.run('file.save');
      if (!saved && document.hasUnsavedChanges) return false;
    }
    this.#removeDocument(document);
    return true;
  }

  #limitHistory({ history }: AppDocument): void {
    if (history) history.limit = this.prefs.get('historyLimit');
  }

  #removeDocument(document: AppDocument): void {
    const index = this.documents.indexOf(document);
    if (index < 0) return;
    const wasActive = document === this.active;
    if (wasActive && this.engine.playing) this.stop();
    this.documents = this.documents.toSpliced(index, 1);
    this.#activationOrder = this.#activationOrder.filter((other) => other !== document);
    document.emit('close');
    this.emit('documents');
    if (wasActive) this.#activateNeighbour(index);
    setTimeout(() => this.#recoverFocus());
  }

  #activateNeighbour(index: number): void {
    const next = this.documents[index] ?? this.documents.at(-1) ?? null;
    this.active = null;
    if (next) {
      this.activate(next);
      return;
    }
    this.emit('active', null);
    this.syncGraph();
  }

  /** Focuses the editor if the element with the focus was closed along with its document. */
  #recoverFocus(): void {
    const { activeElement, body } = document;
    if (activeElement && activeElement !== body && activeElement.isConnected) return;
    const editor = this.dock?.instance('editor')?.el;
    const target = this.focusTarget() ?? editor?.querySelector('button');
    target?.focus({ preventScroll: true });
  }
}

declare module './services' {
  interface AppServices {
    /**
     * Ends a recording into the document and keeps it. Asks first unless `force` is set. Resolves to false if the user
     * continues the recording.
     */
    endRecordingInto?(document: AppDocument, options: { force: boolean }): Promise<boolean>;
  }
}
