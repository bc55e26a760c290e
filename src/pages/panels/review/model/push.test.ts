import { expect, test } from 'vitest'
import type { Translate } from '../../../texts'
import { type BranchState, pushReadiness } from './push'

/**
 * Cuts the common prefix and appends the count, if any: "ready 3". The text for a missing remote
 * lies under another prefix, so its key stays whole.
 */
const t: Translate = (key, values) => `${key.replace('rightSidebar.review.push.', '')} ${values?.count ?? ''}`.trim()
const tracked: BranchState = {
  branch: 'main',
  upstream: 'origin/main',
  hasTarget: true,
  ahead: 0,
  behind: 0,
  canWrite: true,
  writeDisabledText: null,
  pending: false,
}

test.each<[string, Partial<BranchState>, disabled: boolean, tooltip: string]>([
  ['a branch that was never pushed', { upstream: null, ahead: 3 }, false, 'readyNoUpstream'],
  ['a repository without a remote', { upstream: null, hasTarget: false }, true, 'rightSidebar.review.actions.noRemote'],
  ['new commits', { ahead: 3 }, false, 'ready 3'],
  ['nothing new', {}, true, 'synced'],
  ['only the remote has new commits', { behind: 2 }, true, 'disabledBehindOnly 2'],
  ['both have new commits', { ahead: 1, behind: 2 }, false, 'readyForceCandidate 2'],
  ['no branch', { branch: null, ahead: 1 }, true, 'disabledNoBranch'],
  ['a merge under way', { ahead: 1, canWrite: false, writeDisabledText: 'merging' }, true, 'merging'],
  ['a push under way', { ahead: 1, canWrite: false, pending: true }, true, 'ready 1'],
])('%s', (_, state, disabled, tooltip) => {
  // Only these two fields are compared; others in the result are ignored.
  expect(pushReadiness({ ...tracked, ...state }, t)).toMatchObject({ disabled, tooltip })
})
