import fs from 'node:fs'
import path from 'node:path'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { contractRules, describeAdapterContract } from '../testing/adapterContract'
import { codexTestStart, startTestCodex } from './testing'

describeAdapterContract('Codex', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const made = path.join(workingDir, 'made')
  const input = { cmd: 'touch made', sandbox_permissions: 'require_escalated', justification: 'It has to be there.' }
  const server = await modelServer(contractRules({ toolCalls: [{ name: 'exec_command', input }] }))
  const { adapter, pids } = startTestCodex(home, server)
  return {
    adapter,
    start: codexTestStart(workingDir),
    otherModel: 'other-model',
    freeMode: 'bypassPermissions',
    lastRequest() {
      const { model = '', body } = server.requests.at(-1) ?? { body: {} }
      return { model, text: JSON.stringify(body) }
    },
    toolHasRun() {
      const hasRun = fs.existsSync(made)
      fs.rmSync(made, { force: true })
      return hasRun
    },
    kill() {
      for (const pid of pids()) process.kill(pid, 'SIGKILL')
    },
    async close() {
      await adapter.dispose?.()
      await server.close()
    },
  }
})
