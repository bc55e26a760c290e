/*
 * Runs the themes folder and the theme import against real files in a temporary directory. Tests
 * put themes into the folder or source files beside it, then compare what list, write or
 * importTheme answer with what is on disk. The variables home and folder are set anew before each
 * test, so no test sees the files of another.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { contrast, parseColor } from '@marnu/maker-shared/colors'
import { isThemeColor, THEME_COLORS, type ThemeColorId, type ThemeColors } from '@marnu/maker-shared/themeColors'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createLogger } from '../foundation/logger'
import { createBrandImages } from './brandImages'
import { importTheme } from './importTheme'
import { toThemeColor } from './ownColors'
import { createThemesFolder, type ThemesFolder } from './themesFolder'

let home: string
let folder: ThemesFolder
const inFolder = (name = '') => path.join(home, 'themes', name)

beforeEach(() => {
  home = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-themes-'))
  fs.mkdirSync(inFolder())
  const bounds = { x: 1, y: 1, width: 2, height: 2, sourceWidth: 4, sourceHeight: 4 }
  // Stands in for measuring a picture: four bytes have bounds, any other length has none. The
  // texts 'four' and 'longer' below depend on this.
  const brandOf = createBrandImages(async (picture) => (picture.length === 4 ? bounds : undefined))
  folder = createThemesFolder(inFolder(), createLogger('local-themes'), brandOf)
})
afterEach(() => fs.rmSync(home, { recursive: true }))

/**
 * Throwing on failure leaves the tests with the successful form of the answer, so they can read
 * themes and diagnostics directly.
 */
async function list() {
  const listed = await folder.list()
  if (!listed.success) throw new Error(listed.error)
  return listed
}

/**
 * The given fields come last and replace the defaults, so a test names just what matters to it.
 * Without an id the file name serves, which keeps the ids of several files apart.
 */
function saveTheme(file: string, theme: object) {
  fs.writeFileSync(inFolder(file), JSON.stringify({ id: file, name: file, type: 'dark', colors: {}, ...theme }))
}

/**
 * Source files lie beside the themes folder, not in it, so they neither show up in list nor
 * disturb the checks for an empty folder.
 */
function sourceFile(name: string, content: string): string {
  const file = path.join(home, name)
  fs.writeFileSync(file, content)
  return file
}

// For hsl(120, 50%, 25%) the channels run from 0.125 to 0.375 of 255, which rounds to 32 and 96,
// or 20 and 60 in hex. The last digit of #1a2f is an alpha of 15/15, so it is dropped as opaque.
test.each([
  ['rgb(100%, 0%, 0%)', '#ff0000'],
  ['hsl(120 50 25)', '#206020'],
  ['hsl(120, 50%, 25%)', '#206020'],
  ['rgba(0, 0, 0, 0.5)', '#00000080'],
  ['#1a2f', '#11aa22'],
  ['White', '#ffffff'],
  ['url(https://example.com/x.png)', undefined],
  ['expression(alert(1))', undefined],
  ['red;background:url(x)', undefined],
  ['var(--text-primary)', undefined],
])('%s becomes %s', (text, expected) => {
  expect(toThemeColor(text)).toBe(expected)
})

test('broken files are named beside the themes that are listed', async () => {
  // The name 'unknown' is no theme colour and is passed over silently, while danger is one and is
  // reported for its bad value.
  saveTheme('a.json', { id: 'ocean', family: ' Sea ', colors: { accent: '#123', unknown: 'url(x)', danger: 'url(x)' } })
  // Files are read in sorted order, so a.json takes the id and b.json is the duplicate.
  saveTheme('b.json', { id: 'ocean' })
  saveTheme('c.json', { type: 'Dark' })
  saveTheme('d.json', { colors: { accent: 5 } })
  fs.writeFileSync(inFolder('e.json'), '{')
  const { themes, diagnostics } = await list()
  expect(themes).toEqual([expect.objectContaining({ id: 'ocean-local', family: 'Sea', type: 'dark' })])
  expect(Object.values(themes[0]?.colors ?? {}).every(isThemeColor)).toBe(true)
  expect(Object.keys(themes[0]?.colors ?? {})).not.toContain('unknown')
  expect(diagnostics).toEqual([
    { file: 'a.json', error: 'Ignored colors: danger.' },
    { file: 'b.json', error: "Skipped duplicate local theme 'ocean-local' from 'b.json'." },
    { file: 'c.json', error: "Invalid 'type': expected 'light' or 'dark'." },
    { file: 'd.json', error: "Invalid color 'accent': expected string value." },
    { file: 'e.json', error: expect.stringContaining('JSON') },
  ])
})

test('a theme tells of its pictures, as far as they are there, and of each change', async () => {
  fs.writeFileSync(inFolder('logo.png'), 'four')
  // The icon points to a file that does not exist, and 'other' is not a name of a picture, so the
  // logo alone is left.
  saveTheme('a.json', { brand: { logo: 'logo.png', icon: path.join(home, 'gone.png'), other: 'logo.png' } })
  saveTheme('b.json', { brand: { logo: 5, icon: '..' } })
  const [first, second] = (await list()).themes
  expect(first).toMatchObject({ brand: { logo: inFolder('logo.png') }, brandBounds: { logo: { width: 2 } } })
  expect(Object.keys(first?.brand ?? {})).toEqual(['logo'])
  expect(second).not.toHaveProperty('brand')
  // Six bytes instead of four: the revision must change, and the bounds must go because the
  // measuring function now finds none.
  fs.writeFileSync(inFolder('logo.png'), 'longer')
  const [changed] = (await list()).themes
  expect(changed?.brandRevisions).not.toEqual(first?.brandRevisions)
  expect(changed).not.toHaveProperty('brandBounds')
})

// White against #111 has a WCAG contrast of about 18.9, less than 4.5 times 4.5, so no single text
// reaches 4.5 on both. That case therefore needs a changed ground, not just a changed text.
test.each([
  ['faint text', 'dark', { 'text-primary': '#333', 'text-secondary': '#2a2a2a', 'code-comment': '#222' }],
  ['a light page that says it is dark', 'dark', { 'surface-app': '#fafafa' }],
  ['a dark sidebar beside a light page', 'light', { 'surface-app': '#fff', 'surface-sidebar': '#111' }],
  ['a page between light and dark', 'light', { 'surface-app': '#777', 'text-primary': '#777' }],
  ['a bright accent', 'dark', { accent: '#ff0', 'switch-track-off': '#1c1c1f' }],
] as const)('text can be read in a theme with %s', async (_, type, colors) => {
  saveTheme('weak.json', { type, colors })
  // These are the colours after readableColors has added to them, not the ones that were saved.
  const own = (await list()).themes[0]?.colors ?? {}
  const color = (id: ThemeColorId) => colorOf(own, id, type)
  for (const text of ['text-primary', 'text-secondary', 'text-tertiary', 'text-accent', 'text-warning'] as const) {
    for (const ground of ['surface-app', 'surface-sidebar', 'surface-raised', 'surface-sunken'] as const) {
      expect(contrast(color(text), color(ground)), `${text} on ${ground}`).toBeGreaterThanOrEqual(4.5)
    }
  }
  expect(contrast(color('code-comment'), color('surface-sunken'))).toBeGreaterThanOrEqual(4.5)
  expect(contrast(color('text-on-accent'), color('accent'))).toBeGreaterThanOrEqual(4.5)
  // The switch track is held to 3.2 rather than 4.5, the limit for text.
  expect(contrast(color('switch-track-off'), color('surface-app'))).toBeGreaterThanOrEqual(3.2)
})

/**
 * Falls back to the light or dark default of the row, as readableColors does, so that colours the
 * theme leaves out are checked too.
 */
function colorOf(own: ThemeColors, id: ThemeColorId, type: 'light' | 'dark') {
  const [, light, dark] = THEME_COLORS.find((row) => row[0] === id) ?? ['', '', '']
  return parseColor(own[id] ?? (type === 'dark' ? dark : light)) ?? { r: 0, g: 0, b: 0 }
}

test('a theme of VS Code keeps its colours', async () => {
  // The byte order mark, comments and trailing commas are not valid JSON, and the slashes inside
  // the name must not be taken for a comment.
  const file = sourceFile(
    'Night-color-theme.json',
    `\uFEFF{ // a comment
      "name": "Night // Sky", /* another */
      "colors": { "editor.background": "#101820", "editor.foreground": "#e0e6ee", "button.background": "#2050a0", },
      "tokenColors": [
        { "scope": ["keyword"], "settings": { "foreground": "#ff9edb" } },
        { "scope": "string, constant", "settings": { "foreground": "#a0e0a0" } },
        { "scope": "string", "settings": { "foreground": "#b0f0b0" } },
      ],
    }`,
  )
  const { written, report } = await importTheme(file, folder)
  expect(written).toEqual([{ path: inFolder('night-sky.json'), id: 'night-sky', name: 'Night // Sky', type: 'dark' }])
  // Six roles: three from the editor and button colours, three from the token colours. The later
  // rule for string replaces the shared one, while constant keeps #a0e0a0.
  expect(report).toMatchObject({ source: 'vscode', resolvedRoles: 6, unresolved: [] })
  expect((await list()).themes[0]).toMatchObject({
    id: 'night-sky-local',
    colors: {
      'surface-app': '#101820',
      'text-primary': '#e0e6ee',
      accent: '#2050a0',
      'code-keyword': '#ff9edb',
      'code-string': '#b0f0b0',
      'code-constant': '#a0e0a0',
    },
  })
  // The first import has taken night-sky.json, so the second gets the next free number.
  expect((await importTheme(file, folder)).written[0]?.id).toBe('night-sky-2')
})

test('a theme of Obsidian gives a light and a dark one', async () => {
  sourceFile('manifest.json', '{ "name": "../../Quiet" }')
  // The sheet holds traps: a rule in a comment, a brace in a quoted url, a variable that refers to
  // itself, and nested or deeper rules whose colours must not reach the theme.
  const file = sourceFile(
    'theme.css',
    `/* .theme-dark { --text-normal: red } */
    :root { --ink: 20, 30, 40; --loop: var(--loop); background: url("}") }
    body.theme-light { --background-primary: #fff; --text-normal: rgb(var(--ink)); .nested { --text-normal: #f00 }
      --text-accent: var(--missing, var(--other, #2040a0)); --text-error: var(--loop) }
    .theme-dark, body .theme-dark { --color-base-00: #101010; --color-base-100: hsl(0, 0%, 90%) !important }
    .theme-dark .markdown { --background-primary: #f00 }`,
  )
  const { written, report } = await importTheme(file, folder)
  expect(written.map(({ id, name }) => [id, name])).toEqual([
    ['quiet-light', '../../Quiet'],
    ['quiet-dark', '../../Quiet'],
  ])
  expect(report).toMatchObject({ source: 'obsidian', unresolved: [] })
  const { themes } = await list()
  // The dark theme comes first because quiet-dark.json sorts before quiet-light.json. The ink 20,
  // 30, 40 becomes #141e28, and 90% of 255 is 229.5, which rounds to e6.
  expect(
    themes.map(({ type, family, colors }) => [type, family, colors['surface-app'], colors['text-primary']]),
  ).toEqual([
    ['dark', 'quiet', '#101010', '#e6e6e6'],
    ['light', 'quiet', '#ffffff', '#141e28'],
  ])
  // Neither --missing nor --other is defined, so the innermost fallback counts.
  expect(themes[1]?.colors['text-accent']).toBe('#2040a0')
})

test.each([
  ['an include alone', 'a.json', '{ "include": "./b.json" }', 'THEME_USES_INCLUDE'],
  ['any other JSON', 'package.json', '{ "name": "x" }', 'THEME_UNSUPPORTED_FILE'],
  ['a style sheet of something else', 'a.css', 'main { color: red }', 'THEME_UNSUPPORTED_FILE'],
  ['too much', 'a.css', ' '.repeat(3_000_000), 'THEME_FILE_TOO_LARGE'],
])('%s is refused and leaves no file', async (_, name, content, code) => {
  await expect(importTheme(sourceFile(name, content), folder)).rejects.toThrow(`[${code}]`)
  expect(fs.readdirSync(inFolder())).toEqual([])
})

test('when one half of a theme cannot be written, neither stays', async () => {
  const file = sourceFile(
    'theme.css',
    `.theme-light { --background-primary: #fff; --text-normal: #000 }
    .theme-dark { --background-primary: #000; --text-normal: #fff }`,
  )
  let writes = 0
  // The first write really reaches the disk and the second fails, so an empty folder at the end
  // shows that the first file was removed again.
  const full: ThemesFolder = {
    ...folder,
    write: async (...args) => (++writes > 1 ? { success: false, error: 'the disk is full' } : folder.write(...args)),
  }
  await expect(importTheme(file, full)).rejects.toThrow('[THEME_WRITE_ERROR] the disk is full')
  expect(fs.readdirSync(inFolder())).toEqual([])
})

// In '../../.bashrc' the leading signs become one hyphen, which is then trimmed. A device name
// gets a suffix when it is the whole id, not when it is the end of a longer one.
test.each([
  ['../../.bashrc', 'bashrc'],
  ['C:\\Windows\\con', 'c-windows-con'],
  ['con', 'con-theme'],
  ['暗夜', '暗夜'],
])('a theme called %s stays in the folder', async (baseId, id) => {
  const theme = { name: 'x', type: 'dark', colors: {} } as const
  expect(await folder.write(baseId, theme)).toEqual({ success: true, path: inFolder(`${id}.json`), finalId: id })
  // Nothing but signs leaves an empty id, which is answered as an error instead of being written.
  expect(await folder.write('../', theme)).toEqual({ success: false, error: 'Invalid baseId after sanitization.' })
})
