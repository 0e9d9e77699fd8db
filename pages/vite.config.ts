import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { themeStyles } from './shell/base/theme-tokens.ts';

const DEVELOPMENT_PORT = 18_611;

/** Appends the table of tokens to the page's style sheet, before the utilities are made from it. */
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
  // For `npm run dev`. The window loads the pages through the shell's page server, and their updates directly.
  server: {
    host: '127.0.0.1',
    port: DEVELOPMENT_PORT,
    strictPort: true,
    hmr: { host: '127.0.0.1', clientPort: DEVELOPMENT_PORT },
  },
  build: {
    outDir: '../packages/main/dist',
    emptyOutDir: true,
    // The pages only ever run in the Chromium that the program starts.
    target: 'esnext',
    modulePreload: { polyfill: false },
  },
});
