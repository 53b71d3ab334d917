import { listenForHostPort } from './host-port';

globalThis.FabrinHost = listenForHostPort(window);
