/*
 * Checks three pure helpers against results written out in full: the split of inline text, the
 * removal of terminal codes and the tree of workflow phases. The workflow entries pass through the
 * shared normalizer first, so that test covers both steps together.
 */
import { normalizeWorkflowProgressEntries } from '@marnu/maker-shared/workflowProgress'
import { expect, test } from 'vitest'
import { tokenizeThinkingText } from './inlineTokens'
import { withoutTerminalCodes } from './terminalText'
import { buildWorkflowTree } from './workflowPhases'

test.each([
  ['run `ls -a` now', ['run ', 'code:ls -a', ' now']],
  ['a `` b ` c `` d', ['a ', 'code:b ` c', ' d']],
  ['not `closed', ['not `closed']],
  ['it is **very** big', ['it is ', 'strong:very', ' big']],
  ['2 ** 3 ** 4', ['2 ** 3 ** 4']],
  ['***all***', ['***all***']],
  ['a \\`b` c', ['a \\`b` c']],
])('%s', (text, parts) => {
  // Code and strong parts get their kind as a prefix, so a wrong kind fails as a wrong value does.
  expect(tokenizeThinkingText(text).map(({ kind, value }) => (kind === 'text' ? value : `${kind}:${value}`))).toEqual(
    parts,
  )
})

test('what a terminal would show', () => {
  // The return before a line feed overwrites nothing, '10%' and '50%' give way to 'done', and the
  // last return leaves 'next' in place.
  const shown = withoutTerminalCodes('\u001b[32mok\u001b[0m\r\n10%\r50%\rdone\n\u001b]0;title\u0007next\r')
  expect(shown).toBe('ok\ndone\nnext')
})

test('a workflow stands in its phases, and nobody is left working when it is over', () => {
  // 'first' finds its phase by phaseIndex, the second agent by phaseTitle, and the third has
  // neither.
  const entries = normalizeWorkflowProgressEntries([
    { type: 'workflow_phase', index: 1, title: 'Search' },
    { type: 'workflow_phase', index: 2, title: 'Check' },
    { type: 'workflow_agent', index: 1, agentId: 'a', label: 'first', phaseIndex: 2, state: 'done', secret: 'x' },
    { type: 'workflow_agent', index: 2, phaseTitle: 'Search', state: 'start' },
    { type: 'workflow_agent', index: 3 },
    { type: 'other', index: 4 },
    { type: 'workflow_agent', index: 'five' },
  ])
  const outline = (status: 'running' | 'completed') =>
    buildWorkflowTree(entries, status).map(({ title, cells }) => [
      title,
      ...cells.map(({ label, state }) => `${label} ${state}`),
    ])
  expect(outline('running')).toEqual([
    ['Search', '#2 start'],
    ['Check', 'first done'],
    [undefined, '#3 queued'],
  ])
  // 'done' is final and stays; 'start' and 'queued' become 'error'.
  expect(outline('completed')).toEqual([
    ['Search', '#2 error'],
    ['Check', 'first done'],
    [undefined, '#3 error'],
  ])
})
