/*
 * Puts the pi adapter through the adapter contract, with a scripted bash call that creates a file
 * as its tool run.
 */
import { describeAdapterContract } from '../testing/adapterContract'
import { openRealProgram } from '../testing/realProgram'
import { piTestStart, startTestPi } from './testing'

describeAdapterContract('pi', () =>
  openRealProgram({
    runTool: { toolCalls: [{ name: 'bash', input: { command: 'touch made' } }] },
    otherModel: 'scripted-two',
    open: startTestPi,
    start: piTestStart,
  }),
)
