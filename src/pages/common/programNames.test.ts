/*
 * Checks which question is asked about a folder's programs, and the order in which they are
 * listed.
 */
import type { FolderProgram, FolderTrustRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import type { Translate } from '../texts'
import { folderQuestion, worstFirst } from './programNames'

/**
 * Gives back the key itself, so the tests compare text keys and depend on no language.
 */
const t = ((key: string) => key) as Translate
const program = (text: string): FolderProgram => {
  const [kind = '', name = ''] = text.split(': ')
  return { kind: kind as FolderProgram['kind'], name, command: '', source: '' }
}

// Several programs of one subject keep it, a mix without programs becomes settings, and a single
// entry that counts as programs decides for all.
it.each([
  [['helper: env PROJECT'], 'settings'],
  [['helper: env NODE_OPTIONS'], 'programs'],
  [['permission_rule: allow', 'permission_rule: additionalDirectories'], 'rules'],
  [['permission_rule: allow', 'import: a.md'], 'settings'],
  [['import: .env'], 'texts'],
  [['permission_rule: allow', 'mcp_server: a'], 'programs'],
  [['unread: rules'], 'programs'],
  [['own_extension: guard.ts'], 'extensions'],
])('%j are announced as %s', (programs, subject) => {
  const request = { programs: programs.map(program), hasChanged: false } as unknown as FolderTrustRequest
  expect(folderQuestion(t, request).title).toBe(`chat.folderTrust.asks.${subject}.title`)
})

// helper: env A goes last although helper ranks third: a variable that starts nothing counts as a
// setting, which is ranked behind every listed kind.
it('what starts by itself comes first', () => {
  const programs = ['helper: env A', 'permission_rule: allow', 'import: a', 'helper: git x', 'mcp_server: a', 'hook: b']
  const names = worstFirst(programs.map(program)).map(({ kind, name }) => `${kind}: ${name}`)
  expect(names).toEqual([
    'hook: b',
    'mcp_server: a',
    'helper: git x',
    'permission_rule: allow',
    'import: a',
    'helper: env A',
  ])
})
