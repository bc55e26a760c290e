import fs from 'node:fs'
import path from 'node:path'
import { freshHome } from '../../../../e2e/support/app'
import { type Answer, type ModelServer, modelServer } from '../../../../e2e/support/modelServer'
import type { AgentAdapter, AgentStartOptions } from '../../engine/types'
import { type ContractAgent, contractRules } from './adapterContract'

interface RealProgram {
  /** The model's call of a tool that makes the file "made" and needs a permission. */
  readonly runTool: Answer
  readonly otherModel: string
  readonly open: (home: string, server: ModelServer) => { readonly adapter: AgentAdapter; pids(): readonly number[] }
  readonly start: (workingDir: string) => AgentStartOptions
}

/** An agent's own program in a fresh home, with a scripted model, as the contract wants it. */
export async function openRealProgram({ runTool, otherModel, open, start }: RealProgram): Promise<ContractAgent> {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const made = path.join(workingDir, 'made')
  const server = await modelServer(contractRules(runTool))
  const { adapter, pids } = open(home, server)
  return {
    adapter,
    start: start(workingDir),
    otherModel,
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
    kill(signal: 'SIGKILL' | 'SIGSTOP' = 'SIGKILL') {
      for (const pid of pids()) process.kill(pid, signal)
    },
    async close() {
      await adapter.dispose?.()
      await server.close()
    },
  }
}
