/*
 * Runs whole conversations in temporary folders and tells from the files left behind which hooks
 * have run. Each hook touches a file with a name of its own, so a listing of the folder shows what
 * ran and what did not. The answers to the trust questions are set before the turn that raises
 * them.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { createFolderTrust } from '../shared/folderTrust'
import { dataOf } from '../testing/conversation'
import { answering, begin } from './testing'

const write = (file: string, text: string) => {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, text)
}
const hooks = (command: string) =>
  JSON.stringify({ hooks: { UserPromptSubmit: [{ hooks: [{ type: 'command', command }] }] } })
/**
 * Names with a dot in front, such as .codex and .git, are left out, so that just the traces of
 * hooks remain.
 */
const seenIn = (folder: string) => fs.readdirSync(folder).filter((name) => !name.startsWith('.'))

it.each(['scripted', 'own-login'])(
  'the hooks of a folder run as soon as the user has allowed it, on %s',
  async (providerId) => {
    const { converse, workingDir, home } = await begin([])
    write(path.join(home, '.codex/auth.json'), '{"auth_mode":"apikey","OPENAI_API_KEY":"dummy-key"}')
    write(path.join(workingDir, '.codex/hooks.json'), hooks('touch hooked'))
    // Nobody has looked at the user's own one.
    write(path.join(home, '.codex/hooks.json'), hooks('touch unseen'))
    // Refusal has to come first: both rounds share the folder, and the file that the allowed hook
    // leaves would spoil the empty listing expected after a refusal.
    for (const behavior of ['deny', 'allow'] as const) {
      const conversation = await converse({ sessionId: behavior, providerId })
      answering(conversation, { kind: 'folder_trust', behavior })
      await conversation.turn('hello')
      await conversation.session.close({ reason: 'test' })
      expect(seenIn(workingDir)).toEqual(behavior === 'allow' ? ['hooked'] : [])
      // Without the stored answer the next round starts undecided. After a refusal the file may
      // not exist, hence force.
      fs.rmSync(path.join(home, 'data/trusted-folders.json'), { force: true })
    }
  },
  40_000,
)

it('a hook that changes while the user looks at it is asked about again', async () => {
  const { converse, workingDir } = await begin([])
  const file = path.join(workingDir, '.codex/hooks.json')
  write(file, hooks('touch hooked'))
  const conversation = await converse()
  let questions = 0
  // The hook changes while the first question is open, so that yes is for a text that is already
  // gone. The second question writes the same text again, nothing differs any more, and the no
  // stands: two questions, no trace of either hook.
  conversation.session.setInteractionResolver(async () => {
    write(file, hooks('touch unseen'))
    questions += 1
    return { kind: 'folder_trust', behavior: questions === 1 ? 'allow' : 'deny' }
  })
  await conversation.turn('hello')
  expect([questions, seenIn(workingDir)]).toEqual([2, []])
}, 40_000)

it('what comes or changes during a conversation is asked about before the next message', async () => {
  const { converse, workingDir } = await begin([])
  const conversation = await converse()
  const asked = answering(
    conversation,
    { kind: 'folder_trust', behavior: 'allow' },
    { kind: 'folder_trust', behavior: 'deny' },
  )
  // The folder asks for nothing yet, so this turn raises no question and uses up neither answer.
  await conversation.turn('hello')
  write(path.join(workingDir, '.codex/hooks/look.sh'), 'touch hooked')
  write(path.join(workingDir, '.codex/hooks.json'), hooks('sh .codex/hooks/look.sh'))
  await conversation.turn('hello again')
  await conversation.turn('and again')
  expect(seenIn(workingDir)).toEqual(['hooked'])
  // Only the script changes, while hooks.json keeps its text. It still raises a question, because
  // files under .codex/hooks count as programs of the folder too.
  write(path.join(workingDir, '.codex/hooks/look.sh'), 'touch unseen')
  await conversation.turn('and now')
  // Four turns, two questions: one for the new hook, one for the changed script. The third turn
  // asks nothing, as nothing had changed since the yes.
  expect(asked).toMatchObject([{ hasChanged: false }, { hasChanged: true }])
  expect(seenIn(workingDir)).toEqual(['hooked'])
}, 40_000)

it('what runs in the background ends when the user takes back what the folder was allowed', async () => {
  const { converse, workingDir, home } = await begin([
    { toolResult: /^/, answer: { text: 'seen' } },
    {
      user: 'SERVE',
      answer: { toolCalls: [{ name: 'exec_command', input: { cmd: 'sleep 600', yield_time_ms: 250 } }] },
    },
  ])
  write(path.join(workingDir, '.codex/hooks.json'), hooks('touch hooked'))
  const conversation = await converse()
  answering(conversation, { kind: 'folder_trust', behavior: 'allow' }, { kind: 'folder_trust', behavior: 'deny' })
  await conversation.turn('SERVE')
  expect(conversation.session.hasBackgroundTask?.()).toBe(true)
  // The trace of the first turn has to go, or a hook that wrongly ran again could not be told from
  // it.
  fs.rmSync(path.join(workingDir, 'hooked'))
  // A second trust object over the same data folder takes the answer back from outside the
  // conversation, which notices at its next turn.
  createFolderTrust(path.join(home, 'data')).askAgain(workingDir)
  await conversation.turn('hello')
  expect(dataOf(conversation.events, 'error')).toMatchObject([{ reason: 'background_work_ended' }])
  expect([seenIn(workingDir), conversation.session.hasBackgroundTask?.()]).toEqual([[], false])
}, 40_000)

it('in a linked work tree the user is shown the hooks of the main one, which Codex runs there', async () => {
  const { converse, workingDir, home } = await begin([])
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: workingDir })
  git('init', '-q')
  // A linked work tree needs a commit to start from, even an empty one.
  git('commit', '-q', '--allow-empty', '-m', 'begin')
  const tree = path.join(home, 'tree')
  git('worktree', 'add', '-q', tree)
  write(path.join(workingDir, '.codex/hooks.json'), hooks('touch main'))
  write(path.join(tree, '.codex/hooks.json'), hooks('touch linked'))
  const conversation = await converse({ workingDir: tree })
  const asked = answering(conversation, { kind: 'folder_trust', behavior: 'allow' })
  await conversation.turn('hello')
  expect(JSON.stringify(asked)).toContain('touch main')
  // The hook comes from the main tree but works in the linked one, so its file lands there, and
  // the linked tree's own hook leaves nothing.
  expect(seenIn(tree)).toEqual(['main'])
}, 40_000)
