import { readFileSync } from 'node:fs';

/** Third-party components that are part of the build, with their licences and the location of their source. */
const parts = [
  {
    name: 'LAME 3.100, the MP3 encoder',
    copyright:
      'Copyright (c) 1998-2017 Michael Cheng, Mark Taylor, Takehiro Tominaga, Robert Hegemann and others',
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
    copyright: 'Copyright (c) 1995-2024 by the mpg123 project, initially written by Michael Hipp',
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
    name: 'libvorbis, the Vorbis decoder',
    license: 'BSD 3-Clause License',
    source: [
      'https://xiph.org/vorbis',
      'https://github.com/eshaz/wasm-audio-decoders (compiled to WebAssembly)',
    ],
    text: 'scripts/licenses/vorbis.txt',
  },
  {
    name: 'codec-parser, which the Vorbis decoder brings along',
    copyright: 'Copyright 2020-2023 Ethan Halsall',
    license: 'GNU Lesser General Public License, version 3 or later',
    source: ['https://github.com/eshaz/codec-parser'],
    text: 'node_modules/codec-parser/LICENSE',
    notice: 'scripts/licenses/gpl-3.0.txt',
  },
  {
    name: 'wasm-audio-decoders and simple-yenc, which bring these decoders to the browser',
    license: 'MIT License',
    source: ['https://github.com/eshaz/wasm-audio-decoders', 'https://github.com/eshaz/simple-yenc'],
    text: 'node_modules/simple-yenc/LICENSE',
  },
  {
    name: 'web-worker, through which the decoders reach their threads',
    copyright: 'Copyright 2020 Google LLC',
    license: 'Apache License 2.0',
    source: ['https://github.com/eshaz/web-worker'],
    text: 'node_modules/@eshaz/web-worker/LICENSE',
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
    notice: 'node_modules/assemblyscript/NOTICE',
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
 * Adds a file with all third-party licences to the build. The About dialog links to it.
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
  const read = (/** @type {string} */ path) => readFileSync(new URL(path, root), 'utf8').trim();
  const texts = parts.map(({ name, text, notice }) =>
    [`${'='.repeat(80)}\n${name}`, read(text), ...(notice ? [read(notice)] : [])].join('\n\n'),
  );
  return `Quavelle contains work of others, under their own licences.\n\n${[...list, ...texts].join('\n\n')}\n`;
}
