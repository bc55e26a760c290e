import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { begin, codexTestStart, startTestCodex } from './testing'

function findRecord(home: string): string {
  const root = path.join(home, 'data/codex-home/sessions')
  const names = fs.readdirSync(root, { recursive: true, encoding: 'utf8' })
  return path.join(root, names.find((name) => name.endsWith('.jsonl')) ?? '')
}

// Of this session the app has kept "the word is apple".
it.each([
  {
    what: 'was cut off',
    harm: (file: string) => fs.truncateSync(file, Math.floor(fs.statSync(file).size * 0.6)),
    knows: 'apple',
  },
  { what: 'is empty', harm: (file: string) => fs.truncateSync(file), knows: 'apple' },
  {
    what: 'was moved',
    harm(file: string) {
      const elsewhere = path.join(path.dirname(path.dirname(file)), 'elsewhere')
      fs.mkdirSync(elsewhere)
      fs.renameSync(file, path.join(elsewhere, path.basename(file)))
    },
    knows: 'cherry',
  },
])(
  'a conversation whose record $what goes on with what is known of it',
  { timeout: 60_000 },
  async ({ harm, knows }) => {
    const { home, workingDir, server, converse, adapter, lastRequest } = await begin([])
    const first = await converse()
    await first.turn('the word is cherry')
    const resumeSessionId = first.session.requestSessionId ?? ''
    await adapter.dispose?.()
    harm(findRecord(home))

    const next = startTestCodex(home, server).adapter
    closeAfterTest(async () => next.dispose?.())
    const onInvalidResumeSession = async () => true
    const start = { ...codexTestStart(workingDir), sessionId: 'kept', resumeSessionId, onInvalidResumeSession }
    const second = new ReadConversation(await next.startSession(start))
    expect((await second.turn('which word?')).at(-1)).toMatchObject({ type: 'done' })
    expect(lastRequest()).toContain(knows)
  },
)
