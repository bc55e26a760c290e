/*
 * Checks the verdicts of classifyShellCommand, first by tables of commands under an invented root,
 * then against real files and links, and last for a project with a telling name and for an unknown
 * working folder. The tests hand commands over as text and run none themselves, so all cases can
 * share one set of files.
 */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, it } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { classifyShellCommand, powerShellExecCommand } from '.'
import { VERDICTS } from './testing/posixVerdicts'
import { POWERSHELL_VERDICTS } from './testing/powerShellVerdicts'

const ROOT = '/work/project'

it.each([
  ['a POSIX shell', VERDICTS, (command: string) => command],
  ['PowerShell', POWERSHELL_VERDICTS, powerShellExecCommand],
] as const)('judges commands for %s by what they do', (_, verdicts, commandOf) => {
  // Mismatches are gathered first, so one run names every wrong command instead of stopping at the
  // first.
  const wrong = Object.entries(verdicts).flatMap(([verdict, commands]) =>
    commands.flatMap((command) => {
      const found = classifyShellCommand(commandOf(command), [ROOT])
      return found === verdict ? [] : [`${command}: ${found}, not ${verdict}`]
    }),
  )
  expect(wrong).toEqual([])
})

describe('with the files at hand', () => {
  // Made while the tests are collected, not in a hook, because the table below already needs the
  // path of `outside`.
  const outside = makeTestDir()
  const root = makeTestDir()
  const files = ['a.ts', 'src/a.ts', 'links/a.ts', 'planted/HEAD', 'planted/objects/x', '.ssh/id_rsa']
  for (const file of files) {
    fs.mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
    fs.writeFileSync(path.join(root, file), '')
  }
  fs.symlinkSync(outside, path.join(root, 'out'))
  fs.symlinkSync(path.join(root, 'src'), path.join(root, 'in'))
  fs.symlinkSync(path.join(outside, 'notes'), path.join(root, 'links/notes.ts'))
  // The name `key` outside the root tells nothing; only following the link back into `.ssh` shows
  // what `cat` would print.
  fs.symlinkSync(path.join(root, '.ssh/id_rsa'), path.join(outside, 'key'))
  fs.symlinkSync('/nowhere/at/all', path.join(root, 'dangling'))

  // `out/../a.ts` looks like a file of the root, but the system follows `out` first and goes up
  // from there. `cd nowhere` fails, so after `;` the rm would empty the root itself.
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
    ['cd nowhere; rm -rf *', 'ask'],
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

it('lets a project have any name', () => {
  const judge = (command: string) => classifyShellCommand(command, ['/work/secrets'])
  // What the root is called doesn't matter, while `.env` does, even when the path leaves the root
  // and comes back.
  expect(['cat a.txt', 'cat /work/secrets/a.txt', 'cat ../secrets/.env'].map(judge)).toEqual([
    'auto-approve',
    'auto-approve',
    'ask',
  ])
})

it('places nothing where the folder is unknown', () => {
  const judge = (command: string) => classifyShellCommand(command, [ROOT], { cwdUnknown: true })
  // A relative path can't be placed then, which costs a read a review and a write a question; an
  // absolute one still can.
  expect(['cat a.ts', 'echo x > a.ts', `cat ${ROOT}/a.ts`].map(judge)).toEqual(['review', 'ask', 'auto-approve'])
})
