import { registerIcons } from '../../core/ui/icons';

registerIcons({
  'hud-level': '<path d="M4 20h16M5.5 16v-1.5M9 16v-4M12.5 16V9.5M16 16V7M19.5 16V4"/>',
  'hud-knob': '<circle cx="12" cy="12" r="8.5"/><path d="M12 12V3.5"/>',
  'zoom-reset': '<circle cx="13" cy="13" r="6"/><path d="m17.5 17.5 4 4M2.5 3v5h5M3 8a9 9 0 0 1 8.5-5"/>',
  'zoom-in-track':
    '<path d="M4 4v16M2 4h4M2 20h4"/><circle cx="14.5" cy="10.5" r="5.5"/><path d="m18.5 14.5 3.5 3.5M14.5 8v5M12 10.5h5"/>',
});
