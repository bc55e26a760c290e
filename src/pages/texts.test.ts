import { LOCALES, type Locale, readText, TEXT_CATALOGS } from '@marnu/maker-shared/texts'
import { beforeAll, expect, test, vi } from 'vitest'

vi.stubGlobal('document', { documentElement: {} })
vi.stubGlobal('window', {
  hostBridge: {
    systemLocale: 'ja_JP.UTF-8',
    appLanguage: { getSync: () => ({ language: null }), getTexts: () => null },
  },
})
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})

const { describeFailure, initTexts, translate } = await import('./texts')
beforeAll(initTexts)

type Tree = (typeof TEXT_CATALOGS)[Locale]

function textsByKey(tree: Tree, prefix = ''): Map<string, string> {
  return new Map(
    Object.entries(tree).flatMap(([key, node]) =>
      typeof node === 'string' ? [[prefix + key, node] as const] : [...textsByKey(node, `${prefix}${key}.`)],
    ),
  )
}

test.each(LOCALES)('%s has every text of the English catalog, for the same values', (locale) => {
  // The name of the app is always there; a language may do without it.
  const placeholders = (text: string) => [...new Set(text.match(/\{\{(?!appName)\w+\}\}/g))].sort().join()
  const describe = (tree: Tree) => [...textsByKey(tree)].map(([key, text]) => `${key} ${placeholders(text)}`).sort()
  expect(describe(TEXT_CATALOGS[locale])).toEqual(describe(TEXT_CATALOGS.en))
})

test('texts come in the language of the system and know the name of the app', () => {
  expect(document.documentElement.lang).toBe('ja')
  expect(translate('titleBar.closing.title')).toBe('Marnu を終了しています…')
})

test('a failure without a text of its own shows the general one', () => {
  const general = readText(TEXT_CATALOGS.ja, 'ipcError.INTERNAL')?.replace('{{appName}}', 'Marnu')
  expect(describeFailure(new Error('[SSH_EXEC_FAILED] exit 1'))).toBe(general)
  expect(describeFailure(new Error('boom'))).toBe(general)
  expect(describeFailure(new Error('[NOT_FOUND] gone'))).toBe(readText(TEXT_CATALOGS.ja, 'ipcError.NOT_FOUND'))
})
