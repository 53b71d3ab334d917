import { LateScript } from '../core/late-script';

/** What shows sessions. Whoever brings one into the App fetches it before, so that the session is seen at once. */
export const sessionEditor = new LateScript(
  async () => (await import('./view/multitrack-view')).MultitrackView,
);
