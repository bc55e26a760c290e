/*
 * Checks classifyShellCommand on command tables, on real files and links, and on git repositories
 * that are set up step by step. The later tests cover telling project names, a grep that keeps to
 * git, Windows servers and an unknown working folder. The git test changes one repository as it
 * goes, so its steps depend on their order; the table with files at hand shares one set that its
 * cases leave alone.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, it } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { classifyShellCommand, type Finding, powerShellExecCommand } from '.'
import { VERDICTS } from './testing/posixVerdicts'
import { POWERSHELL_VERDICTS } from './testing/powerShellVerdicts'

const ROOT = '/work/project'

it.each([
  ['a POSIX shell', VERDICTS, (command: string) => command],
  ['PowerShell', POWERSHELL_VERDICTS, powerShellExecCommand],
] as const)('judges commands for %s by what they do', (_, verdicts, commandOf) => {
  const wrong = Object.entries(verdicts).flatMap(([verdict, commands]) =>
    commands.flatMap((command) => {
      const found = classifyShellCommand(commandOf(command), [ROOT])
      return found === verdict ? [] : [`${command}: ${found}, not ${verdict}`]
    }),
  )
  expect(wrong).toEqual([])
})

describe('with the files at hand', () => {
  const outside = makeTestDir()
  const root = makeTestDir()
  // `planted` holds parts of a bare git repository, which git might take for a real one and follow
  // its settings; `src` has none, so `git status` is approved there.
  const files = ['a.ts', 'src/a.ts', 'links/a.ts', 'planted/HEAD', 'planted/objects/x', '.ssh/id_rsa']
  for (const file of files) {
    fs.mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
    fs.writeFileSync(path.join(root, file), '')
  }
  // The searches depend on this content: `useState` isn't in it, but `Key` is, as case doesn't
  // count. `rg API_KEY` is approved all the same because rg skips hidden files unless told
  // otherwise.
  fs.writeFileSync(path.join(root, '.env'), 'API_KEY=1')
  fs.symlinkSync(outside, path.join(root, 'out'))
  fs.symlinkSync(path.join(root, 'src'), path.join(root, 'in'))
  fs.symlinkSync(path.join(outside, 'notes'), path.join(root, 'links/notes.ts'))
  fs.symlinkSync(path.join(root, '.ssh/id_rsa'), path.join(outside, 'key'))
  fs.symlinkSync('/nowhere/at/all', path.join(root, 'dangling'))

  // Many cases ask whether `rm -rf *` still runs in the root. It may after a `cd` that fails
  // (`nowhere`, `a.ts`), that may not be reached (`make &&`), whose folder was removed before, or
  // that runs in a process of its own (`&`, `env`). In `cd src && ls; rm -rf *` the change is
  // sure, so a review is enough.
  it.each([
    ['cat a.ts', 'auto-approve'],
    ['cat in/a.ts', 'auto-approve'],
    ['cat src/*.ts', 'auto-approve'],
    ['cat out/notes', 'ask'],
    ['cd out && cat notes', 'ask'],
    [`cat ${outside}/key`, 'ask'],
    ['cat links/*.ts', 'review'],
    ['cat out/*.ts', 'review'],
    ['cd planted && git status', 'review'],
    ['cd src && git status', 'auto-approve'],
    ['echo x > src/new/a.ts', 'review'],
    ['echo x > in/a.ts', 'review'],
    ['echo x > out/a.ts', 'ask'],
    ['echo x > src/../out/a.ts', 'ask'],
    ['echo x > out/../a.ts', 'ask'],
    ['echo x > dangling', 'ask'],
    ['cp a.ts out', 'ask'],
    ['rm -rf out/', 'ask'],
    ['cd out; touch a.ts', 'ask'],
    ['cd src; rm -rf *', 'review'],
    ['cd src && ls; rm -rf *', 'review'],
    ['cd nowhere; rm -rf *', 'ask'],
    ['cd a.ts; rm -rf *', 'ask'],
    ['make && cd src; rm -rf *', 'ask'],
    ['rm -r src; cd src; rm -rf *', 'ask'],
    ['cd src & rm -rf *', 'ask'],
    ['! cd src; rm -rf *', 'ask'],
    ['env cd src; rm -rf *', 'ask'],
    ['cd in && git status', 'auto-approve'],
    ['find . -name "*.log" -exec rm {} +', 'review'],
    ['find src -type f -exec sed -i s/a/b/ {} +', 'review'],
    ['find src -exec rm {} +', 'ask'],
    ['find . -type d -exec rm -rf {} +', 'ask'],
    ['find out -name "*.log" -exec rm {} +', 'ask'],
    ['find .git/hooks -name "*" -exec sed -i s/a/b/ {} +', 'ask'],
    ['find src -name x -exec sh -c "rm {}" \\;', 'ask'],
    ['grep -rn useState .', 'auto-approve'],
    ['grep -rnE "useState|Key" .', 'ask'],
    ['grep -rvn useState .', 'ask'],
    ['grep -rn "[A-Z]" .', 'ask'],
    ['rg API_KEY', 'auto-approve'],
    ['rg --hidden api_key', 'ask'],
    ['echo x > $OUT', 'ask'],
    ["echo x > 'src/$id.tsx'", 'review'],
    ["mv src/a.ts 'src/$id.ts' && rm 'src/$id.ts'", 'review'],
    ['mkdir -p src/{a,b}', 'review'],
    ['mkdir -p src/{a,../out}/b', 'ask'],
    ["sed -i 's/$/;/' a.ts", 'review'],
    [`echo x > ${outside}/a.ts`, 'review'],
  ])('%s: %s', (command, verdict) => {
    expect(classifyShellCommand(command, [root], { destructivePathResolution: 'host' })).toBe(verdict)
  })
})

it('asks git which files it would show, and which programs it would start for that', () => {
  const root = makeTestDir()
  // The identity is given with each call, so commits work on a machine where git has none set.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@a', ...args], { cwd: root, encoding: 'utf8' })
  const write = (name: string, text: string) => fs.writeFileSync(path.join(root, name), text)
  git('init', '-q', '-b', 'main')
  for (const name of ['a.ts', 'Makefile', 'server.pem']) write(name, 'one')
  git('add', '.')
  git('commit', '-qm', 'first')
  // Only the Makefile differs from the commit now, so the diffs don't show server.pem. `git show`
  // does, as the first commit added it.
  write('Makefile', 'two')
  const finding: Finding = {}
  const judge = (command: string, allowsGitPrograms = false) =>
    classifyShellCommand(command, [root], { destructivePathResolution: 'host', finding, allowsGitPrograms })
  const harmless = ['git diff', 'git diff HEAD', 'git diff --cached']
  expect(harmless.map((command) => judge(command))).toEqual(harmless.map(() => 'auto-approve'))
  expect(
    ['git show', 'git diff HEAD :/ Makefile', 'git diff /etc/passwd a.ts'].map((command) => judge(command)),
  ).toEqual(['ask', 'review', 'review'])
  // From here on a plain diff shows this file, so the harmless cases have to come before.
  write('server.pem', 'two')
  expect(judge('git diff')).toBe('ask')
  // Git starts the program named here to learn which files have changed, even for a status.
  git('config', 'core.fsmonitor', './x')
  expect([judge('git status'), judge('git status', true)]).toEqual(['ask', 'auto-approve'])
  expect(finding.programs).toMatchObject([{ name: 'git core.fsmonitor', command: './x' }])
  // Left in place, this setting could account for the next `ask` by itself.
  git('config', '--unset', 'core.fsmonitor')
  // Git goes on in a repository within, by the settings that lie there. Judging must not make it do so.
  const ran = path.join(root, 'ran')
  git('init', '-q', 'inner')
  write('inner/.gitattributes', '* filter=x')
  for (const args of [
    ['add', '.'],
    ['commit', '-qm', 'first'],
  ])
    git('-C', 'inner', ...args)
  git('add', 'inner')
  // Back to what was committed, so that the last `ask` comes from `inner` and not from this file.
  write('server.pem', 'one')
  // Set only after the commit in `inner`: any earlier, the test's own `git add` would run the
  // filter and create `ran`.
  git('-C', 'inner', 'config', 'filter.x.clean', `touch ${ran}; cat`)
  write('inner/.gitattributes', '* filter=x ')
  expect([judge('git diff'), judge('git diff', true)]).toEqual(['ask', 'auto-approve'])
  expect(fs.existsSync(ran)).toBe(false)
})

it('lets a project have any name', () => {
  const judge = (command: string) => classifyShellCommand(command, ['/work/secrets'])
  expect(['cat a.txt', 'cat /work/secrets/a.txt', 'cat ../secrets/.env'].map(judge)).toEqual([
    'auto-approve',
    'auto-approve',
    'ask',
  ])
})

it('knows that the shell of an agent has a grep of its own', () => {
  const root = makeTestDir()
  fs.mkdirSync(path.join(root, '.git'))
  fs.writeFileSync(path.join(root, '.gitignore'), '.env')
  fs.writeFileSync(path.join(root, '.env'), 'KEY=1')
  const options = { destructivePathResolution: 'host', grepKeepsToGit: true } as const
  const judge = (command: string) => classifyShellCommand(command, [root], options)
  // `.env` holds the word but is ignored by git, so only the agent's own grep leaves it out.
  // `command` and `bash -c` get past that function to the real program, and with -z judgeSearch
  // doesn't count on it either.
  expect(
    ['grep -rn KEY .', 'command grep -rn KEY .', 'grep -rnz KEY .', 'bash -c "grep -rn KEY ."'].map(judge),
  ).toEqual(['auto-approve', 'ask', 'ask', 'ask'])
})

it('lets nothing be looked for on a server by Windows, which tells it who the user is', () => {
  const judge = (command: string) => classifyShellCommand(command, ['C:/work'], { platform: 'win32' })
  // Two slashes at the start name a server for `ls`, but in `cmd //c` they only introduce a
  // switch, so that needs no more than a review.
  expect(['ls //evil/share', powerShellExecCommand('Test-Path \\\\evil\\share'), 'cmd //c dir'].map(judge)).toEqual([
    'ask',
    'ask',
    'review',
  ])
})

it('places nothing where the folder is unknown', () => {
  const judge = (command: string) => classifyShellCommand(command, [ROOT], { cwdUnknown: true })
  expect(['cat a.ts', 'echo x > a.ts', `cat ${ROOT}/a.ts`].map(judge)).toEqual(['review', 'ask', 'auto-approve'])
})
