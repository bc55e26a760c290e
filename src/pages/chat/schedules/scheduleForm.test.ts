/*
 * Checks how a form becomes what the host gets: the command of a script, the parameters of a
 * template, the problems of a cron text and the copy of a schedule.
 */
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { expect, test } from 'vitest'
import type { Translate } from '../../texts'
import { copyOf, findProblems, inputOf, newForm, type ScheduleForm } from './scheduleForm'
import { scriptRunCommand } from './scriptRunCommand'
import { applyTemplateParams } from './templates'

// A script inside the folder is named relative to it, one outside by its full path. A bare name
// gets "./" in front, because a shell would otherwise run its own "test".
test.each([
  ['linux', '/work/scripts/run.sh', 'bash scripts/run.sh'],
  ['linux', '/other/run.sh', "bash '/other/run.sh'"],
  ['linux', "/work/it's.py", String.raw`python3 'it'\''s.py'`],
  ['linux', '/work/test', './test'],
  ['linux', '/work/bin/check', 'bin/check'],
  ['win32', 'C:\\Work\\a b.ps1', 'powershell -ExecutionPolicy Bypass -File "a b.ps1"'],
  ['win32', 'c:\\work\\bin\\check.exe', 'bin\\check.exe'],
])('on %s the script %s runs by %s', (platform, script, command) => {
  // The slash at the end and the small letters are on purpose: "C:\Work" must still count as
  // inside "c:\work".
  const workingDir = platform === 'win32' ? 'c:\\work' : '/work/'
  expect(scriptRunCommand(script, { platform, workingDir })).toBe(command)
})

// The value is also trimmed: " one " goes in as "one".
test('a parameter that nobody knows stays in the prompt', () => {
  expect(applyTemplateParams('[[a]] and [[b]]', { a: ' one ' })).toBe('one and [[b]]')
})

// February never has 30 days, but in leap years it has 29, so the last case is allowed. The second
// has four fields instead of five.
test.each([
  ['0 9 30 2 *', { cron: 'schedules.form.cronNever' }],
  ['0 9 * *', { cron: 'schedules.form.cronWrong' }],
  ['0 9 29 2 *', {}],
])('of the times "%s" the form says %j', (customCron, problems) => {
  // Gives back the key itself, so the problems can be compared without any language.
  const t = ((key: string) => key) as Translate
  const usual = newForm(t, undefined)
  const form: ScheduleForm = {
    ...usual,
    name: 'Logs',
    prompt: 'Look.',
    cycle: { ...usual.cycle, mode: 'custom', customCron },
  }
  // Compares the whole object, so a problem at another field would fail the test too.
  expect(findProblems(t, form, undefined)).toEqual(problems)
})

test('a copy runs when the other one does, but with neither its check nor its session', () => {
  const trigger = { kind: 'cron', cronExpr: '0 8 * * 1-5' } as const
  // A run that does not repeat is the rarer case, so false shows that the copy really takes the
  // value over.
  const timing = { trigger, timezone: 'Asia/Tokyo', recurring: false }
  const original = {
    ...{
      ...timing,
      name: 'Logs',
      prompt: 'Look.',
      executionMode: 'agent',
      workspaceKind: 'project',
      workingDir: '/work',
    },
    ...{ preRunHook: { command: 'node check.mjs' }, scriptConfig: null, useWorktree: true, persistentSession: true },
    ...{ targetSessionId: 's1', notifyDesktop: true, silentWhenIdle: true, model: null },
  } as ScheduleRecord
  // The original was silent when idle, but the copy has lost its check and is not. Only the fields
  // named here are compared.
  expect(inputOf(copyOf(original), undefined, { before: undefined, template: undefined })).toMatchObject({
    ...timing,
    ...{ workingDir: '/work', useWorktree: true, persistentSession: true },
    ...{ preRunHook: null, targetSessionId: null, silentWhenIdle: false },
  })
})
