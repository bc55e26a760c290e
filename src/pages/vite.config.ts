import react from '@vitejs/plugin-react'
import { defineConfig, type HtmlTagDescriptor, type Plugin } from 'vite'

/** The frame asks for its views when it stands. The browser fetches and compiles them meanwhile. */
const loadViewsEarly: Plugin = {
  name: 'load-views-early',
  transformIndexHtml: {
    order: 'post',
    handler(_html, { bundle = {} }) {
      const tags: HtmlTagDescriptor[] = []
      const add = (fileName: string) => {
        const chunk = bundle[fileName]
        const href = `/${fileName}`
        if (chunk?.type !== 'chunk' || chunk.isEntry || tags.some(({ attrs }) => attrs?.href === href)) return
        tags.push({ tag: 'link', attrs: { rel: 'modulepreload', crossorigin: true, href }, injectTo: 'head' })
        for (const name of chunk.imports) add(name)
      }
      for (const chunk of Object.values(bundle)) {
        if (chunk.type === 'chunk' && chunk.name === 'views') add(chunk.fileName)
      }
      return tags
    },
  },
}

export default defineConfig({
  root: import.meta.dirname,
  // Every page lives at the root of the app's own origin.
  base: '/',
  plugins: [react(), loadViewsEarly],
  build: {
    outDir: '../../dist/pages',
    emptyOutDir: false, // an app that runs may still load what an earlier build has made
    target: 'chrome120',
    // The content policy of the pages forbids data addresses for scripts and fonts.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    // Pages come from this computer, so a few large files load faster than many small ones.
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      output: {
        // It looks at its own call stack when it loads, for which the browser parses the whole file a second time.
        codeSplitting: { groups: [{ name: 'documentModel', test: /node_modules[\\/]prosemirror-model/ }] },
      },
    },
  },
})
