import type { App } from '../app';
import { buildButton } from '../ui/button';
import { confirmDialog, promptText, showDialog } from '../ui/dialog';
import { buildElement } from '../ui/element';
import { cancelAndOk } from '../ui/form';
import { buildIconButton } from '../ui/icon-button';
import { createIcon } from '../ui/icons';
import './edit-workspaces.css';
import { checkWorkspaceName, saveWorkspaceEdits, type WorkspaceEdit } from './workspace-edits';
import {
  mapPlaces,
  maxToolbarWorkspaces,
  moveWorkspace,
  stepWorkspace,
  type WorkspacePlace,
  type WorkspacePlaces,
  workspacePlaces,
} from './workspace-places';
import { builtInWorkspaces } from './workspaces';

const placeLabels: readonly (readonly [WorkspacePlace, string])[] = [
  ['bar', 'Toolbar'],
  ['overflow', 'Overflow Menu'],
  ['hidden', 'Window Menu Only'],
];

/** Opens the dialog for sorting, renaming and deleting workspaces, and for choosing those on the toolbar. */
export async function editWorkspaces(app: App): Promise<void> {
  const editor = new WorkspaceEditor(app);
  const answer = await showDialog({
    title: 'Edit Workspaces',
    body: editor.el,
    buttons: cancelAndOk,
    footerStart: editor.footer,
    initialFocus: '[role="listbox"]',
  });
  if (answer) saveWorkspaceEdits(app, editor.edits, editor.places);
}

/** The content of the dialog. Changes are stored when the dialog is confirmed. */
class WorkspaceEditor {
  places: WorkspacePlaces;
  readonly edits: WorkspaceEdit[] = [];
  readonly #app: App;
  #selected: string;
  #dragged: string | null = null;

  readonly #list = buildElement('div.list.workspace-list', {
    role: 'listbox',
    tabindex: 0,
    'aria-label': 'Workspaces',
    onkeydown: (event: KeyboardEvent) => this.#onKeyDown(event),
  });
  readonly #up = buildIconButton('arrow-up', 'Move up', { onclick: () => this.#step(-1) });
  readonly #down = buildIconButton('arrow-down', 'Move down', { onclick: () => this.#step(1) });
  readonly #rename = buildButton('Rename...', () => this.#askName());
  readonly #delete = buildButton('Delete', () => this.#askDelete());

  readonly footer = buildElement('div.workspace-actions', this.#rename, this.#delete);
  readonly el = buildElement(
    'div.edit-workspaces',
    this.#list,
    buildElement('div.workspace-steps', this.#up, this.#down),
    buildElement(
      'p',
      createIcon('info'),
      `Drag workspaces into the order and place you want, or use the arrow buttons. Up to ${maxToolbarWorkspaces} fit on the toolbar.`,
    ),
  );

  constructor(app: App) {
    this.#app = app;
    this.places = workspacePlaces(app);
    this.#selected = app.prefs.get('workspace');
    this.#update();
  }

  get #names(): string[] {
    return Object.values(this.places).flat();
  }

  #select(name: string): void {
    this.#selected = name;
    this.#update();
  }

  #update(): void {
    const names = this.#names;
    if (!names.includes(this.#selected)) this.#selected = names[0];
    const selected = this.#selected;
    const custom = !builtInWorkspaces.has(selected);
    this.#up.disabled = stepWorkspace(this.places, selected, -1) === this.places;
    this.#down.disabled = stepWorkspace(this.places, selected, 1) === this.places;
    this.#rename.disabled = !custom;
    this.#delete.disabled = !custom || names.length < 2;
    this.#list.replaceChildren(...placeLabels.map(([place, label]) => this.#buildPlace(place, label)));
    const row = this.#list.querySelector('[aria-selected="true"]')!;
    this.#list.setAttribute('aria-activedescendant', row.id);
    row.scrollIntoView({ block: 'nearest' });
  }

  #buildPlace(place: WorkspacePlace, label: string): HTMLElement {
    const names = this.places[place];
    const heading = place === 'bar' ? `${label}: ${names.length}/${maxToolbarWorkspaces}` : `${label}:`;
    return buildElement(
      'div',
      { role: 'group', 'aria-label': label },
      buildElement('div.workspace-place', this.#dropTarget(place, 0), heading),
      names.map((name, index) => this.#buildRow(name, place, index)),
      names.length === 0 &&
        buildElement('div.workspace-gap', this.#dropTarget(place, 0), 'Drop a workspace here'),
    );
  }

  #buildRow(name: string, place: WorkspacePlace, index: number): HTMLElement {
    return buildElement(
      'div',
      {
        ...this.#dropTarget(place, index),
        id: `workspace-${place}-${index}`,
        role: 'option',
        'aria-selected': String(name === this.#selected),
        draggable: true,
        onclick: () => this.#select(name),
        ondragstart: (event: DragEvent) => {
          this.#dragged = name;
          event.dataTransfer!.effectAllowed = 'move';
        },
        ondragend: () => {
          this.#dragged = null;
        },
      },
      createIcon('grip-vertical', 14),
      buildElement('span', name),
      !builtInWorkspaces.has(name) && buildElement('span.unit', '(custom)'),
    );
  }

  /** Event handlers for dropping a workspace before the one at an index. */
  #dropTarget(place: WorkspacePlace, index: number) {
    return {
      ondragover: (event: DragEvent) => this.#dragged !== null && event.preventDefault(),
      ondrop: (event: DragEvent) => {
        const name = this.#dragged;
        if (name === null) return;
        event.preventDefault();
        this.#selected = name;
        const own = this.places[place].indexOf(name);
        this.#arrange(moveWorkspace(this.places, name, place, own >= 0 && own < index ? index - 1 : index));
      },
    };
  }

  #step(step: 1 | -1): void {
    this.#arrange(stepWorkspace(this.places, this.#selected, step));
  }

  #arrange(places: WorkspacePlaces): void {
    if (places.bar.length > maxToolbarWorkspaces && places.bar.length > this.places.bar.length) {
      this.#app.notify(`Up to ${maxToolbarWorkspaces} workspaces fit on the toolbar.`);
    } else {
      this.places = places;
    }
    this.#update();
  }

  #onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key] as 1 | -1 | undefined;
    const names = this.#names;
    if (step && event.altKey) this.#step(step);
    else if (step) this.#select(names[names.indexOf(this.#selected) + step] ?? this.#selected);
    else if (event.key === 'Delete' || event.key === 'Backspace') this.#delete.click();
    else return;
    event.preventDefault();
  }

  async #askName(): Promise<void> {
    const name = this.#selected;
    const others = this.#names.filter((other) => other !== name);
    const text = await promptText({
      title: 'Rename Workspace',
      label: 'Name:',
      value: name,
      validate: (entered) => checkWorkspaceName(entered, others),
    });
    const to = text?.trim();
    if (!to || to === name) return;
    this.edits.push({ name, to });
    this.places = mapPlaces(this.places, (names) => names.map((other) => (other === name ? to : other)));
    this.#select(to);
  }

  async #askDelete(): Promise<void> {
    const name = this.#selected;
    const message = `Delete the workspace "${name}"?`;
    if (!(await confirmDialog({ title: 'Delete Workspace', message, confirm: 'Delete', danger: true })))
      return;
    this.edits.push({ name, to: null });
    this.places = mapPlaces(this.places, (names) => names.filter((other) => other !== name));
    this.#update();
    this.#list.focus();
  }
}
