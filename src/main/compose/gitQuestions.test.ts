import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MessageBox } from '../../shell/types'
import { FolderGate } from '../agents/shared/folderGate'
import { FolderReader } from '../agents/shared/folderReader'
import { createFolderTrust } from '../agents/shared/folderTrust'
import { findGitPrograms } from '../agents/shared/gitPrograms'
import { makeTestDir } from '../foundation/testProcesses'
import { gitExec, repositoryPrograms } from '../workspace/git'
import type { Core } from './core'
import { connectGitQuestions } from './gitQuestions'

let home: string
let repo: string
let asked: MessageBox[]
/** The button that the user takes; undefined: he closes the question. */
let answer: 'yes' | 'no' | undefined
let disconnect: () => void

beforeEach(() => {
  // A temporary folder can lie behind a symbolic link, as on macOS; git reports resolved paths,
  // and those must match.
  home = fs.realpathSync(makeTestDir())
  repo = path.join(home, 'repo')
  asked = []
  for (const role of ['AUTHOR', 'COMMITTER']) {
    // Gives GIT_AUTHOR_NAME, GIT_COMMITTER_EMAIL and the other two, since git refuses to commit
    // without an identity.
    for (const name of ['NAME', 'EMAIL']) vi.stubEnv(`GIT_${role}_${name}`, 'a')
  }
  // With home and settings folder moved and the system's settings off, the git configuration of
  // the machine has no say in the results.
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  execFileSync('git', ['init', '-q', '-b', 'main', repo])
  disconnect = connectGitQuestions({
    userDataDir: path.join(home, 'data'),
    ownerDir: () => path.join(home, 'data'),
    texts: { t: (key: string) => key } as unknown as Core['texts'],
    dialogs: {
      async showMessageBox(box) {
        asked.push(box)
        // The texts are their own keys here, so 'no' finds button 1 and 'yes' button 2. An
        // undefined answer finds none: -1 becomes 0, the cancel button.
        return Math.max(0, box.buttons.indexOf(`chat.folderTrust.asks.programs.${answer}`))
      },
    },
  })
})
afterEach(() => {
  disconnect()
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

function hook(name: string, text: string): void {
  const file = path.join(repo, name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  // Git passes over a hook that is not executable, hence the mode.
  fs.writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 })
}
/**
 * The flag a+ creates a missing file, so before any hook has run this gives an empty text instead
 * of an error.
 */
const ran = () => fs.readFileSync(path.join(home, 'ran'), { encoding: 'utf8', flag: 'a+' })
const commit = () => gitExec(['commit', '--allow-empty', '-m', 'x'], repo, { programs: 'ordered' })
/**
 * Calls git directly, past the app's own gitExec, so preparing a test asks nothing.
 */
const config = (...args: string[]) => execFileSync('git', ['config', ...args], { cwd: repo })
const trust = () => createFolderTrust(path.join(home, 'data'))
const agentsView = () => findGitPrograms(new FolderReader(), repo, home).programs

test('a commit runs the hooks that the user has seen, asks once for all of them, and again for a changed one', async () => {
  hook('.git/hooks/pre-commit', `echo commit >> '${home}/ran'`)
  hook('.git/hooks/pre-push', `echo push >> '${home}/ran'`)
  config('filter.x.clean', 'nbstripout')
  // The question was closed without an answer: the commit stops and no hook runs.
  await expect(commit()).rejects.toThrow(/git commit was stopped: .*pre-commit/)
  expect([ran(), asked.length]).toEqual(['', 1])
  answer = 'yes'
  await commit()
  await commit()
  // Two commits but only one more question: the yes is remembered.
  expect([ran(), asked.length]).toEqual(['commit\ncommit\n', 2])
  expect(asked[1]).toMatchObject({ mustBeRead: true, detail: expect.stringContaining(`echo commit >> '${home}/ran'`) })
  // The answer holds for agents and for the next step, too.
  execFileSync('git', ['init', '-q', '--bare', 'remote'], { cwd: home })
  // The pre-push hook was part of the question answered above, so it runs without another one.
  await gitExec(['push', path.join(home, 'remote'), 'main'], repo, { programs: 'ordered' })
  expect([ran(), asked.length]).toEqual(['commit\ncommit\npush\n', 2])
  expect(trust().judge(repo, agentsView()).verdict).toBe('allowed')
  // This hook would make the commit fail. That the commit below succeeds shows that after a no it
  // goes on without the hook.
  hook('.git/hooks/pre-commit', 'exit 1')
  answer = 'no'
  await commit()
  // Only what has changed is shown again, not the push hook that was allowed before.
  expect(asked[2]?.detail).not.toContain('echo push')
  await commit()
  // The no is remembered as well: the last commit has asked nothing.
  expect(asked).toHaveLength(3)
})

// An agent may keep its answer under the repository itself or under a folder within it; both must
// count.
test.each([(repo) => repo, (repo: string) => path.join(repo, '.pi')])(
  'what an agent was answered is not asked again',
  async (rootOf) => {
    hook('.git/hooks/pre-commit', `echo commit >> '${home}/ran'`)
    config('filter.x.clean', 'nbstripout')
    trust().allow(rootOf(repo), agentsView())
    await commit()
    expect([ran(), asked]).toEqual(['commit\n', []])
  },
)

test('what agents work without since nobody answered holds up nobody, and a commit asks all the same', async () => {
  config('filter.x.clean', 'nbstripout')
  const programs = agentsView()
  const judge = () => repositoryPrograms.call({ folder: repo, programs })
  // Undefined is the third result beside true and false: nobody has decided yet.
  expect(await judge()).toBeUndefined()
  const ask = async () => ({ kind: 'folder_trust', behavior: 'deny', reason: 'nobody-answered' }) as const
  const read = () => ({ root: path.join(repo, '.pi'), otherRoots: [repo], programs, hasUnread: false })
  await new FolderGate({ workingDir: repo, trust: trust(), read }).open(ask)
  // False now: the programs are left out without a message box, although nobody has refused them.
  expect([await judge(), asked]).toEqual([false, []])
  answer = 'yes'
  await commit()
  // The commit asks nevertheless, and its yes outweighs the unanswered question.
  expect([await judge(), asked.length]).toEqual([true, 1])
})

test('the hook beside the folder of husky counts, and common hooks ask nobody', async () => {
  hook('.git/hooks/pre-push', 'git lfs pre-push "$@"')
  hook('.git/hooks/pre-commit', 'git lfs pre-commit "$@"')
  config('filter.lfs.clean', 'git-lfs clean -- %f')
  await gitExec(['add', '.'], repo, { programs: 'ordered' })
  config('core.hooksPath', '.husky/_')
  // Creates the file as executable; the write below replaces its text and leaves the mode as it
  // is.
  hook('.husky/_/pre-commit', '')
  fs.writeFileSync(path.join(repo, '.husky/_/pre-commit'), '#!/usr/bin/env sh\n. "$(dirname "$0")/h"')
  // Here $0 is .husky/_/pre-commit, so taking dirname twice gives .husky, and .husky/pre-commit is
  // run.
  fs.writeFileSync(path.join(repo, '.husky/_/h'), 'sh -e "$(dirname "$(dirname "$0")")/pre-commit"')
  hook('.husky/pre-commit', `echo one >> '${home}/ran'`)
  expect(asked).toEqual([])
  answer = 'yes'
  await commit()
  // The file that git itself calls stays the same; the change in the one it leads to is enough for
  // a second question.
  hook('.husky/pre-commit', `echo two >> '${home}/ran'`)
  await commit()
  expect([ran(), asked.length]).toEqual(['one\ntwo\n', 2])
})
