/*
 * Checks on disk what is left of a conversation once it is forgotten, by searching the files for a
 * word that was said in it. The first test compares a deleted conversation with a kept one, in the
 * app's home and in the user's. The second puts a record made elsewhere into the user's home and
 * expects it to survive.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { begin } from '../testing'

/**
 * The pattern for databases has no end mark, so that files beside them, such as "x.sqlite-wal",
 * are searched too.
 */
const filesWith = (folder: string, text: string) =>
  fs
    .readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /\.jsonl$|\.sqlite/.test(name))
    .filter((name) => fs.readFileSync(path.join(folder, name)).includes(text))

it.each([
  { providerId: 'scripted', home: 'data/codex-home' },
  { providerId: 'own-login', home: '.codex' },
])(
  'a conversation that is deleted leaves nothing in $home, but others stay',
  async ({ providerId, ...place }) => {
    const { converse, adapter, home } = await begin([])
    fs.mkdirSync(path.join(home, '.codex'))
    fs.writeFileSync(path.join(home, '.codex/auth.json'), '{"auth_mode":"apikey","OPENAI_API_KEY":"dummy-key"}')
    const [kept, deleted] = [
      await converse({ providerId, sessionId: 'kept' }),
      await converse({ providerId, sessionId: 'deleted' }),
    ]
    await kept.turn('the word is cherrytree')
    await deleted.turn('the word is appletree')
    const { requestSessionId: sdkSessionId = '' } = deleted.session
    const folder = path.join(home, place.home)
    // Without this, the search after the deletion would also succeed if nothing had ever been
    // written.
    expect(filesWith(folder, 'appletree')).not.toEqual([])
    await deleted.session.close({ reason: 'deleted' })
    // The search below covers the whole home, so an archived record can't hide outside the
    // sessions folder.
    await adapter.archiveConversation({ sdkSessionId, isArchived: true })
    await adapter.forgetSession?.('deleted', sdkSessionId)
    const left = filesWith(folder, 'appletree')
    // The databases in the user's own home are Codex' affair.
    expect(providerId === 'scripted' ? left : left.filter((file) => file.endsWith('.jsonl'))).toEqual([])
    expect(filesWith(path.join(folder, 'sessions'), 'cherrytree')).toHaveLength(1)
  },
  60_000,
)

it('a conversation that was taken over from the terminal stays there', async () => {
  const { adapter, home } = await begin([])
  const id = '01990000-0000-7000-8000-000000000000'
  const file = path.join(home, `.codex/sessions/2026/01/01/rollout-2026-01-01T10-00-00-${id}.jsonl`)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  // This originator differs from the app's own, which is what keeps a record in the user's home
  // from being removed.
  const payload = { id, cwd: home, originator: 'codex_cli_rs', cli_version: '0.80.0', source: 'cli' }
  fs.writeFileSync(file, `${JSON.stringify({ timestamp: '2026-01-01T10:00:00Z', type: 'session_meta', payload })}\n`)
  await adapter.forgetSession?.('taken-over', id)
  expect(fs.existsSync(file)).toBe(true)
})
