/*
 * Runs Claude Code in its automatic mode against a scripted model server and records which calls
 * come to the reviewer and which questions come to the user. The shared helper writes the settings
 * file, starts the session and hands back both records with a function that plays one turn. The
 * tests then compare the records with what the commands left on disk.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer, type Rule } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import type { PermissionReview, ReviewedCall } from '../types'
import { claudeTestStart, startTestClaude } from './testing'

const bash = (user: string, command: string): Rule => ({
  user,
  answer: { toolCalls: [{ name: 'Bash', input: { command } }] },
})

/** The real Claude Code in the automatic mode, with a reviewer that leaves to the user what is about "secret". */
async function converse(rules: readonly Rule[], settings: object = {}) {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(path.join(workingDir, 'sub'), { recursive: true })
  fs.mkdirSync(path.join(home, '.claude'), { recursive: true })
  fs.writeFileSync(path.join(home, '.claude/settings.json'), JSON.stringify(settings))
  // `/^/` matches whatever a tool returned, a refusal included, so the model answers with "done"
  // and the turn can end.
  const server = await modelServer([{ toolResult: /^/, answer: { text: 'done' } }, ...rules])
  const reviewed: { command: unknown; call: ReviewedCall }[] = []
  const { adapter } = startTestClaude(home, server, {
    async reviewPermission({ input }, call): Promise<PermissionReview> {
      // Free calls are judged too but not recorded, so `reviewed` holds only the others.
      if (!call.isFree) reviewed.push({ command: input.command, call })
      const isSecret = JSON.stringify(input).includes('secret')
      return isSecret ? { verdict: 'ask', ground: 'always-asked' } : { verdict: 'allow', ground: 'harmless' }
    },
  })
  const session = await adapter.startSession({ ...claudeTestStart(workingDir), permissionMode: 'auto' })
  closeAfterTest(server.close)
  const asked: unknown[] = []
  session.setInteractionResolver(async (request) => {
    // A request without an input is recorded as `false`, so the length of `asked` still counts it.
    asked.push('input' in request && request.input)
    return { kind: 'permission', behavior: 'deny' }
  })
  const conversation = new ReadConversation(session)
  return { workingDir, reviewed, asked, turn: (text: string) => conversation.turn(text) }
}

it('a command is judged as it runs, in the folder in which its shell is by then', { timeout: 40_000 }, async () => {
  // The blanks, quotes and trailing comment must come to the reviewer unchanged; the file `made
  // here` shows that the same text ran.
  const command = '  touch  "made here" # twice  '
  const { workingDir, reviewed, turn } = await converse([bash('go', 'cd sub && touch a'), bash('make', command)])
  await turn('go')
  await turn('make')
  // The `cd` of the first turn carries over, so the second call is reported in `sub` although the
  // session was started in `workingDir`.
  expect(reviewed.map(({ command, call }) => [command, call.cwd])).toEqual([
    ['cd sub && touch a', workingDir],
    [command, path.join(workingDir, 'sub')],
  ])
  expect(fs.readdirSync(path.join(workingDir, 'sub'))).toEqual(['a', 'made here'])
})

it('what is always the user’s decision is asked, whatever Claude Code’s own rules let pass', {
  timeout: 40_000,
}, async () => {
  const read = { user: 'read', answer: { toolCalls: [{ name: 'Read', input: { file_path: 'secret.txt' } }] } }
  // These rules alone would let both calls pass without a question; the reviewer's "ask" has to
  // win over them.
  const permissions = { allow: ['Bash(touch:*)', 'Read'] }
  const { workingDir, asked, turn } = await converse([bash('make', 'touch secret'), read], { permissions })
  await turn('make')
  expect(asked).toMatchObject([{ command: 'touch secret' }])
  expect(fs.existsSync(path.join(workingDir, 'secret'))).toBe(false)
  await turn('read')
  expect(asked).toHaveLength(2)
})
