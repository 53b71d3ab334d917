import { readFileSync } from 'node:fs';

/** What others have made that ships with the program, and where its source is. */
const parts = [
  {
    name: 'LAME 3.100, the MP3 encoder',
    copyright: 'Copyright (c) 1999-2017 The LAME Project',
    license: 'GNU Library General Public License, version 2 or later',
    source: [
      'https://lame.sourceforge.io',
      'https://github.com/arseneyr/wasm-media-encoders (compiled to WebAssembly)',
    ],
    text: 'scripts/licenses/lgpl-2.0.txt',
  },
  {
    name: 'wasm-media-encoders, which brings LAME to the browser',
    license: 'MIT License',
    source: ['https://github.com/arseneyr/wasm-media-encoders'],
    text: 'node_modules/wasm-media-encoders/LICENSE',
  },
  {
    name: 'mpg123, the MP3 decoder',
    copyright: 'Copyright (c) 1995-2024 by Michael Hipp and others',
    license: 'GNU Lesser General Public License, version 2.1',
    source: [
      'https://www.mpg123.de',
      'https://github.com/eshaz/wasm-audio-decoders (compiled to WebAssembly)',
    ],
    text: 'scripts/licenses/lgpl-2.1.txt',
  },
  {
    name: 'libopus, the Opus decoder',
    license: 'BSD 3-Clause License',
    source: [
      'https://opus-codec.org',
      'https://github.com/eshaz/wasm-audio-decoders (compiled to WebAssembly)',
    ],
    text: 'scripts/licenses/opus.txt',
  },
  {
    name: 'wasm-audio-decoders and simple-yenc, which bring both to the browser',
    license: 'MIT License',
    source: ['https://github.com/eshaz/wasm-audio-decoders', 'https://github.com/eshaz/simple-yenc'],
    text: 'node_modules/simple-yenc/LICENSE',
  },
  {
    name: 'Mediabunny, which reads compressed files',
    license: 'Mozilla Public License 2.0',
    source: ['https://github.com/Vanilagy/mediabunny'],
    text: 'node_modules/mediabunny/LICENSE',
  },
  {
    name: 'AssemblyScript, whose library the signal processing contains',
    license: 'Apache License 2.0',
    source: ['https://github.com/AssemblyScript/assemblyscript'],
    text: 'node_modules/assemblyscript/LICENSE',
  },
  {
    name: 'Lucide, the icons',
    license: 'ISC License',
    source: ['https://github.com/lucide-icons/lucide'],
    text: 'node_modules/lucide-static/LICENSE',
  },
];

const fileName = 'licenses.txt';

/**
 * Ships the licences of what others have made as one file, which About names.
 *
 * @returns {import('vite').Plugin}
 */
export function notices() {
  return {
    name: 'notices',
    configureServer({ middlewares }) {
      middlewares.use(`/${fileName}`, (_, response) => {
        response.setHeader('Content-Type', 'text/plain; charset=utf-8');
        response.end(writeNotices());
      });
    },
    generateBundle() {
      this.emitFile({ type: 'asset', fileName, source: writeNotices() });
    },
  };
}

function writeNotices() {
  const root = new URL('..', import.meta.url);
  const list = parts.map(({ name, copyright, license, source }) =>
    [name, copyright, license, ...source].filter(Boolean).join('\n  '),
  );
  const texts = parts.map(
    ({ name, text }) => `${'='.repeat(80)}\n${name}\n\n${readFileSync(new URL(text, root), 'utf8').trim()}`,
  );
  return `Quavelle contains work of others, under their own licences.\n\n${[...list, ...texts].join('\n\n')}\n`;
}
