import { cpSync, createReadStream } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { themeStyles } from './shell/base/theme-tokens.ts';

/** Appends the table of tokens to the page's style sheet, before the utilities are made from it. */
const themeTokens: Plugin = {
  name: 'velmor-theme-tokens',
  enforce: 'pre',
  transform: (code, id) => (id.endsWith('/pages/app/page.css') ? `${code}\n${themeStyles()}` : undefined),
};

const CANVAS_FONTS = join(dirname(createRequire(import.meta.url).resolve('@excalidraw/excalidraw')), 'fonts');

/** The board canvas loads its fonts by name at run time, so the bundler does not see them. */
const canvasFonts: Plugin = {
  name: 'velmor-canvas-fonts',
  writeBundle: ({ dir = '' }) => cpSync(CANVAS_FONTS, join(dir, 'canvas/fonts'), { recursive: true }),
  configureServer(server) {
    server.middlewares.use('/canvas/fonts', (request, response, next) => {
      const { pathname } = new URL(request.url ?? '', 'http://localhost');
      createReadStream(join(CANVAS_FONTS, pathname)).on('error', next).pipe(response);
    });
  },
};

export default defineConfig({
  root: import.meta.dirname,
  // The host loads "index.html" from wherever it is installed.
  base: './',
  plugins: [themeTokens, canvasFonts, tailwind(), react()],
  build: {
    outDir: '../packages/main/dist',
    emptyOutDir: true,
    // The pages only ever run in the Chromium that the program starts.
    target: 'esnext',
    modulePreload: { polyfill: false },
  },
});
