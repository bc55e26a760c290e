/*
 * Transpiles a small TypeScript source with esbuild, writes only its map to disk, and checks that
 * a stack with built places comes back with source places.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { transform } from 'esbuild'
import { expect, onTestFinished, test } from 'vitest'
import { createSourcePlaces } from './sourcePlaces'

test('a stack names the sources, as far as they are known', async () => {
  // The space and parentheses show that the folder is escaped before it becomes part of a pattern.
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'some (places) '))
  onTestFinished(() => fs.rmSync(root, { recursive: true }))
  const built = path.join(root, 'dist/main/piece-A1.js')
  const source = "// a comment\n\nexport function fail() {\n  throw new Error('no')\n}\n"
  // Relative to dist/main, so the place resolves to src/fail.ts under the root.
  const { code, map } = await transform(source, {
    sourcefile: '../../src/fail.ts',
    sourcemap: 'external',
    loader: 'ts',
  })
  fs.mkdirSync(path.dirname(built), { recursive: true })
  fs.writeFileSync(`${built}.map`, map)
  const line = code.split('\n').findIndex((text) => text.includes('new Error')) + 1
  const toSourcePlaces = createSourcePlaces(path.dirname(built))
  // No map exists for this file, so its line must stay as it is.
  const other = `    at run (${root}/dist/main/unknown.js:1:2)`
  expect(toSourcePlaces(`Error: no\n    at fail (${built}:${line}:9)\n${other}`)).toBe(
    `Error: no\n    at fail (${root}/src/fail.ts:4:9)\n${other}`,
  )
})
