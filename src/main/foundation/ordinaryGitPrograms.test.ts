/*
 * Feeds whole hook scripts to the check: those that only call git lfs pass, while a foreign
 * command in the warning, after the call or on its own makes them fail.
 */
import { expect, test } from 'vitest'
import { isOrdinaryHook } from './ordinaryGitPrograms'

const missing =
  "This repository is configured for Git LFS but 'git-lfs' was not found on your path. (set by 'core.hookspath'; usually '.git/hooks')."
/**
 * The warning lands inside double quotes, where a shell still expands $(...).
 */
const lfs = (warning: string, last = 'git lfs pre-push "$@"') =>
  `#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { printf >&2 "\\n%s\\n\\n" "${warning}"; exit 2; }\n${last}\n`

test.each([
  [lfs(missing), true],
  ['#!/bin/sh\ngit lfs post-checkout "$@"\n', true],
  [lfs('$(touch /tmp/x)'), false],
  [lfs('"; touch /tmp/x; "'), false],
  [lfs(missing, 'git lfs pre-push "$@"; touch /tmp/x'), false],
  ['#!/bin/sh\nnpm test\n', false],
])('%j', (text, isOrdinary) => {
  expect(isOrdinaryHook(text)).toBe(isOrdinary)
})
