/*
 * Checks the text catalogs against the English one, and the page's text functions in a Japanese
 * system without a chosen language. The globals are stubbed first, then the module under test is
 * loaded and set up once for all tests.
 */
import { LOCALES, readText } from '@marnu/maker-shared/texts'
import { loadCatalog } from '@marnu/maker-shared/texts/catalogs'
import english from '@marnu/maker-shared/texts/en'
import type { TextTree } from '@marnu/maker-shared/texts/merge'
import { beforeAll, expect, test, vi } from 'vitest'

vi.stubGlobal('document', { documentElement: {} })
// No chosen language and no texts sent along: `initTexts` has to derive `ja` from the system
// locale and load that catalog itself.
vi.stubGlobal('window', {
  hostBridge: {
    systemLocale: 'ja_JP.UTF-8',
    appLanguage: { getSync: () => ({ language: null }), getTexts: () => null },
  },
})
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})

/**
 * Imported here and not at the top, because static imports run before the stubs, and the module
 * creates a `BroadcastChannel` as it loads.
 */
const { describeFailure, initTexts, translate } = await import('./texts')
beforeAll(initTexts)

/**
 * Flattens the tree to dotted keys: `{ a: { b: 'x' } }` becomes `a.b` with the text `x`.
 */
function textsByKey(tree: TextTree, prefix = ''): Map<string, string> {
  return new Map(
    Object.entries(tree).flatMap(([key, node]) =>
      typeof node === 'string' ? [[prefix + key, node] as const] : [...textsByKey(node, `${prefix}${key}.`)],
    ),
  )
}

test.each(LOCALES)('%s has every text of the English catalog, for the same values', async (locale) => {
  // The name of the app is always there; a language may do without it.
  const placeholders = (text: string) => [...new Set(text.match(/\{\{(?!appName)\w+\}\}/g))].sort().join()
  // One line for each text, such as `a.b {{count}},{{total}}`. Sorted, so that neither the order
  // of keys nor that of placeholders counts.
  const describe = (tree: TextTree) => [...textsByKey(tree)].map(([key, text]) => `${key} ${placeholders(text)}`).sort()
  expect(describe(locale === 'en' ? english : await loadCatalog(locale))).toEqual(describe(english))
})

test('texts come in the language of the system and know the name of the app', () => {
  expect(document.documentElement.lang).toBe('ja')
  expect(translate('titleBar.closing.title')).toBe('Marnu を終了しています…')
})

test('a failure without a text of its own shows the general one', async () => {
  const japanese = await loadCatalog('ja')
  const general = readText(japanese, 'ipcError.INTERNAL')?.replace('{{appName}}', 'Marnu')
  expect(describeFailure(new Error('[SSH_EXEC_FAILED] exit 1'))).toBe(general)
  expect(describeFailure(new Error('boom'))).toBe(general)
  expect(describeFailure(new Error('[NOT_FOUND] gone'))).toBe(readText(japanese, 'ipcError.NOT_FOUND'))
})
