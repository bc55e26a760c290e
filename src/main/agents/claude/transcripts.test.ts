/*
 * Both tests look at the files on disk rather than at what the adapter says about them. The first
 * leads a real conversation through an edit, a rewind and a fork, then forgets its sessions one by
 * one and searches the config folder for words that were said. The second packs a record written
 * by hand and unpacks it into another config folder under a new id.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { packTranscript, unpackTranscript } from './packedTranscript'
import { claudeTestStart, startTestClaude } from './testing'

it('takes all that Claude Code has kept of a deleted session along, and leaves the rest', {
  timeout: 60_000,
}, async () => {
  const home = freshHome()
  // Its library copies records, and finds them by this.
  vi.stubEnv('CLAUDE_CONFIG_DIR', path.join(home, '.claude'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const edit = { name: 'Write', input: { file_path: path.join(workingDir, 'a'), content: 'new' } }
  const server = await modelServer([{ user: 'EDIT', times: 1, answer: { toolCalls: [edit] } }])
  closeAfterTest(server.close)
  // The words are in the old content too, so a copy of the file kept from before the edit is found
  // by the same search.
  fs.writeFileSync(edit.input.file_path, 'the password')
  // The adapter gets this very array with each call, so a push or pop below changes what counts as
  // used from then on.
  const used: string[] = []
  const usedConversations = async () => ({ sessionIds: [], sdkSessionIds: used, isComplete: true })
  const { adapter } = startTestClaude(home, server, { usedConversations })
  const begin = async (more: object = {}) => {
    const session = await adapter.startSession({
      ...claudeTestStart(workingDir),
      permissionMode: 'bypassPermissions',
      ...more,
    })
    return { session, talk: new ReadConversation(session) }
  }
  // Lists the files that hold the words; their paths carry the ids of the conversations. grep
  // exits with 1 when it finds none, which would throw here without `|| true`.
  const withWords = () =>
    execFileSync('sh', ['-c', `grep -rl 'the password' '${home}/.claude' || true`], { encoding: 'utf8' })

  const { session, talk } = await begin()
  await talk.turn('the password')
  await talk.turn('EDIT it')
  // Kept now, because the session goes on under another id after the rewind.
  const first = session.requestSessionId ?? ''
  const answer = talk.events.findLast(({ agentMeta }) => agentMeta?.uuid)?.agentMeta?.uuid
  await session.commitRewindFiles('nothing', String(answer))
  await talk.turn('go on')
  const second = session.requestSessionId ?? ''
  expect(second).not.toBe(first)
  const { sdkSessionId: copy } = (await adapter.forkConversation?.({
    ...{ sdkSessionId: second, workingDir, model: '', providerId: null },
  })) ?? { sdkSessionId: '' }
  await session.close({ reason: 'test' })

  // Another session still goes on with one of them.
  used.push(second)
  // Both records belong to this session, but the second is in use: only the first may go.
  await adapter.forgetSession?.('session-1', second)
  expect(withWords()).toContain(second)
  expect(withWords()).not.toContain(first)
  used.pop()
  // The first is still noted for this session though its files are gone, so removing must bear
  // what is missing.
  await adapter.forgetSession?.('session-1', second)
  // No record is noted under this session's name, so the copy has to be found by its own id.
  await adapter.forgetSession?.('of the copy', copy)
  expect(withWords()).toBe('')

  const ofTerminal = '11111111-1111-4111-8111-111111111111'
  const [project = ''] = fs.readdirSync(path.join(home, '.claude/projects'))
  const record = path.join(home, '.claude/projects', project, `${ofTerminal}.jsonl`)
  // Begun in the terminal and continued by the app: the first entry decides, so the record stays
  // although the last one names the app.
  fs.writeFileSync(record, '{"entrypoint":"cli"}\n{"entrypoint":"marnu"}\n')
  await adapter.forgetSession?.(`claude-${ofTerminal}`, ofTerminal)
  expect(fs.existsSync(record)).toBe(true)
})

it('a packed transcript names the long answers of tools where they lie then, and brings along no settings', async () => {
  const home = freshHome()
  // The accent here and the curly quotes below take several bytes in UTF-8, so mixing up positions
  // in bytes and in characters would garble the path.
  const [there, here] = ['thére', 'here'].map((name) => path.join(home, name)) as [string, string]
  const [packedId, sdkSessionId] = ['1', '2'].map((digit) => `${digit.repeat(8)}-1111-4111-8111-111111111111`) as [
    string,
    string,
  ]
  const beside = path.join(there, 'projects/-work', packedId)
  fs.mkdirSync(path.join(beside, 'tool-results'), { recursive: true })
  fs.writeFileSync(path.join(beside, 'tool-results/b1.txt'), 'the whole answer')
  const said = { type: 'user', uuid: 'u', sessionId: packedId, text: `“see” ${beside}/tool-results/b1.txt` }
  const lines = [{ type: 'permission-mode', permissionMode: 'bypassPermissions' }, said]
  // The last line breaks off within its JSON and has no line break, as when a writer is stopped
  // halfway.
  fs.writeFileSync(`${beside}.jsonl`, `${lines.map((line) => `${JSON.stringify(line)}\n`).join('')}{"type":"us`)
  const folder = path.join(home, 'packed')
  expect(await packTranscript(there, packedId, folder)).toBe(true)
  expect(fs.readFileSync(path.join(folder, 'conversation.jsonl'), 'utf8')).not.toContain(home)
  expect(await unpackTranscript(here, { folder, packedId, sdkSessionId, workingDir: '/other' })).toBe(true)
  const [first = '', ...rest] = fs
    .readFileSync(path.join(here, `projects/-other/${sdkSessionId}.jsonl`), 'utf8')
    .split('\n')
  // Of three lines one is left, with its line break: the permission mode and the broken line are
  // gone.
  expect(rest).toEqual([''])
  const { text, sessionId } = JSON.parse(first)
  expect(sessionId).toBe(sdkSessionId)
  // The path in the text must open the copy below the new folder, not just look changed.
  expect(fs.readFileSync(text.replace('“see” ', ''), 'utf8')).toBe('the whole answer')
})
