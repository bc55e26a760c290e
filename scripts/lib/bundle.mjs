import fs from 'node:fs/promises'

/**
 * Installed packages of plain JavaScript that the start of the app needs. As a part of the bundle they load several times
 * faster than from their many files.
 */
const BUNDLED = [
  '@homebridge/dbus-native',
  '@paralleldrive/cuid2',
  'diff',
  'drizzle-orm',
  'eventsource-parser',
  'jsonc-parser',
  'shell-env',
  'smol-toml',
  'ws',
  'yaml',
  'zod',
]

/** Packages of the workspace become part of a bundle, too; all others are loaded from node_modules. */
const packages = {
  name: 'packages',
  setup(build) {
    build.onResolve({ filter: /^[^./]/ }, ({ path: name, kind, importer }) => {
      const isPart = name.startsWith('@marnu/') || BUNDLED.some((one) => name === one || name.startsWith(`${one}/`))
      const isOfPart = /[\\/]node_modules[\\/]/.test(importer)
      return kind === 'entry-point' || isPart || isOfPart ? undefined : { path: name, external: true }
    })
  },
}

/** As a text that is parsed when it runs, data loads several times faster than as code. */
const data = {
  name: 'data',
  setup(build) {
    build.onLoad({ filter: /\.json$/ }, async ({ path: file }) => {
      // A package in the older module format asks for the data itself, not for a module with it.
      if (/[\\/]node_modules[\\/]/.test(file)) return undefined
      const text = JSON.stringify(JSON.parse(await fs.readFile(file, 'utf8')))
      return { contents: `export default JSON.parse(${JSON.stringify(text)})` }
    })
  },
}

/** How everything that runs in Node is bundled. */
export const forNode = {
  bundle: true,
  platform: 'node',
  format: 'esm',
  mainFields: ['module', 'main'],
  target: 'node20.19',
  sourcemap: true,
  logLevel: 'warning',
  plugins: [packages, data],
  // The maps name the sources, which lie beside the build.
  sourcesContent: false,
  // Packages in the older module format ask for Node's own modules with a function that new modules don't have.
  banner: {
    js: "import { createRequire as makeRequire } from 'node:module'; const require = makeRequire(import.meta.url);",
  },
}

/** A program for computers that have Node and none of our packages: one file that holds all it needs. */
export const forHosts = {
  ...forNode,
  format: 'cjs',
  outExtension: { '.js': '.cjs' },
  sourcemap: false,
  minify: true,
  plugins: [data],
  banner: {},
  define: { 'import.meta.dirname': '__dirname' },
}
