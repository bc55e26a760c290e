import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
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
  fs.writeFileSync(edit.input.file_path, 'the password')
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
  const withWords = () =>
    execFileSync('sh', ['-c', `grep -rl 'the password' '${home}/.claude' || true`], { encoding: 'utf8' })

  const { session, talk } = await begin()
  await talk.turn('the password')
  await talk.turn('EDIT it')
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
  await adapter.forgetSession?.('session-1', second)
  expect(withWords()).toContain(second)
  expect(withWords()).not.toContain(first)
  used.pop()
  await adapter.forgetSession?.('session-1', second)
  await adapter.forgetSession?.('of the copy', copy)
  expect(withWords()).toBe('')

  const ofTerminal = '11111111-1111-4111-8111-111111111111'
  const [project = ''] = fs.readdirSync(path.join(home, '.claude/projects'))
  const record = path.join(home, '.claude/projects', project, `${ofTerminal}.jsonl`)
  fs.writeFileSync(record, '{"entrypoint":"cli"}\n{"entrypoint":"marnu"}\n')
  await adapter.forgetSession?.(`claude-${ofTerminal}`, ofTerminal)
  expect(fs.existsSync(record)).toBe(true)
})
