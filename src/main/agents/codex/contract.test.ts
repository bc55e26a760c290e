/*
 * Runs the shared adapter contract against Codex as `startTestCodex` opens it, with an
 * `exec_command` call that asks for escalated permissions as the tool to run.
 */
import { describeAdapterContract } from '../testing/adapterContract'
import { openRealProgram } from '../testing/realProgram'
import { codexTestStart, startTestCodex } from './testing'

const input = { cmd: 'touch made', sandbox_permissions: 'require_escalated', justification: 'It has to be there.' }

describeAdapterContract(
  'Codex',
  () =>
    openRealProgram({
      runTool: { toolCalls: [{ name: 'exec_command', input }] },
      otherModel: 'other-model',
      open: startTestCodex,
      start: codexTestStart,
    }),
  { isToldOfSettings: false },
)
