import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { startScripts } from './build/startScripts.ts'

export default defineConfig({
  root: import.meta.dirname,
  // Every page lives at the root of the app's own origin.
  base: '/',
  plugins: [react(), startScripts('views')],
  build: {
    outDir: '../../dist/pages',
    emptyOutDir: false, // an app that runs may still load what an earlier build has made
    target: 'chrome120',
    // The content policy of the pages forbids data addresses for scripts and fonts.
    assetsInlineLimit: 0,
    modulePreload: {
      polyfill: false,
      // The page itself names the scripts of its first views.
      resolveDependencies: (file, needed) =>
        file.includes('/views-') ? needed.filter((name) => name.endsWith('.css')) : needed,
    },
    // Pages come from this computer, so a few large files load faster than many small ones.
    chunkSizeWarningLimit: 1500,
  },
})
