import fs from 'node:fs'
import path from 'node:path'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { contractRules, describeAdapterContract } from '../testing/adapterContract'
import { piTestStart, startTestPi } from './testing'

describeAdapterContract('pi', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const made = path.join(workingDir, 'made')
  const server = await modelServer(contractRules({ toolCalls: [{ name: 'bash', input: { command: 'touch made' } }] }))
  const { adapter, pids } = startTestPi(home, server)
  return {
    adapter,
    start: piTestStart(workingDir),
    otherModel: 'scripted-two',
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
    close: server.close,
  }
})
