import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { themeStyles } from './shell/base/theme-tokens.ts';

/** Lays the table of tokens under the page's style sheet, before the utilities are made from it. */
const themeTokens: Plugin = {
  name: 'velmor-theme-tokens',
  enforce: 'pre',
  transform: (code, id) => (id.endsWith('/shell/app/page.css') ? `${code}\n${themeStyles()}` : undefined),
};

export default defineConfig({
  root: import.meta.dirname,
  // The host loads "index.html" from wherever it is installed.
  base: './',
  plugins: [themeTokens, tailwind(), react()],
  build: {
    outDir: '../packages/main/dist',
    emptyOutDir: true,
    // The pages only ever run in the Chromium that the program starts.
    target: 'esnext',
    modulePreload: { polyfill: false },
  },
});
