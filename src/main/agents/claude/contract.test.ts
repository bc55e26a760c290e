/*
 * Runs the shared adapter contract against Claude Code as the tests start it, with a Bash call
 * that creates the file made.
 */
import { describeAdapterContract } from '../testing/adapterContract'
import { openRealProgram } from '../testing/realProgram'
import { claudeTestStart, startTestClaude } from './testing'

describeAdapterContract('Claude Code', () =>
  openRealProgram({
    runTool: { toolCalls: [{ name: 'Bash', input: { command: 'touch made' } }] },
    otherModel: 'claude-sonnet-5',
    open: startTestClaude,
    start: claudeTestStart,
  }),
)
