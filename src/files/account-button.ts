import type { App } from '../core/app';
import { failureText } from '../core/failure-text';
import { keepsFilesInBrowser } from '../core/storage-place';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import type { MenuItem } from '../core/ui/menu-items';
import type { CloudUser } from '../host/sdk';
import './account-button.css';
import {
  canSignOut,
  getCloudProfilePicture,
  getCloudUser,
  isCloudSignedIn,
  ombrixSdk,
  signInToCloud,
  signOutOfCloud,
} from './sdk';

const menuWidth = 220;

/** The account menu at the end of the app bar, or a button to sign in. Empty if the storage has no accounts. */
export function createAccountButton(app: App): HTMLElement {
  const el = buildElement('div.account');
  let user: CloudUser | null = null;
  let picture: string | null = null;

  function draw(): void {
    el.replaceChildren();
    if (!ombrixSdk() || keepsFilesInBrowser()) return;
    if (!isCloudSignedIn()) {
      el.append(
        buildElement('button.button', { type: 'button', onclick: signIn }, createIcon('log-in'), 'Sign in'),
      );
      return;
    }
    const name = user?.username || 'Account';
    const button = buildElement(
      'button.account-picture',
      { type: 'button', title: name, 'aria-label': `Account: ${name}`, 'aria-haspopup': 'menu' },
      picture ? buildElement('img', { src: picture, alt: '' }) : createIcon('user'),
    );
    button.addEventListener('click', () => openMenu(button, name));
    el.append(button);
  }

  function openMenu(anchor: HTMLElement, name: string): void {
    const items: MenuItem[] = [{ type: 'cmd', label: `Signed in as ${name}`, enabled: false }];
    if (canSignOut()) items.push({ type: 'sep' }, { type: 'cmd', label: 'Sign Out', run: signOut });
    const { right, bottom } = anchor.getBoundingClientRect();
    app.openMenu(items, { anchor, label: 'Account', x: right - menuWidth, y: bottom + 4 });
  }

  async function signIn(): Promise<void> {
    try {
      if (await signInToCloud()) await refresh();
    } catch (error) {
      app.notify(failureText(error, 'Sign in failed.'), { error: true });
    }
  }

  async function signOut(): Promise<void> {
    await signOutOfCloud();
    user = null;
    picture = null;
    draw();
    app.emit('account');
  }

  async function refresh(): Promise<void> {
    if (isCloudSignedIn()) [user, picture] = await Promise.all([getCloudUser(), getCloudProfilePicture()]);
    draw();
    app.emit('account');
  }

  app.refreshAccount = refresh;
  draw();
  void refresh();
  return el;
}

declare module '../core/services' {
  interface AppServices {
    /** Updates the account menu after the user has signed in or out elsewhere. */
    refreshAccount?(): Promise<void>;
  }
  interface AppEvents {
    /** The user has signed in or out. */
    account: [];
  }
}
