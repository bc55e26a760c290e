import { spawn } from 'node:child_process'
import os from 'node:os'
import { stripVTControlCharacters } from 'node:util'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { LoginPage } from '@marnu/maker-shared/channels'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { LoginWatch } from '../../providers'
import type { AgentDeps } from '../types'

export type LoginProgramDeps = Pick<AgentDeps, 'environment' | 'networkEnvironment'> & {
  readonly binaries: Pick<AgentDeps['binaries'], 'ensure'>
}

const SIGN_IN_LIMIT_MS = 15 * 60_000
const SIGN_OUT_LIMIT_MS = 30_000
const MAX_OUTPUT = 8000

export interface LoginRun extends LoginWatch {
  /** Finds in the output where the user signs in. */
  readonly readPage?: (output: string) => LoginPage | null
}

/** Lets an agent's program sign in or out. It opens the browser itself and waits for it. */
export async function runLoginProgram(
  { binaries, environment, networkEnvironment }: LoginProgramDeps,
  agent: AgentKind,
  args: readonly string[],
  watch?: LoginRun,
): Promise<void> {
  const file = await binaries.ensure(agent)
  const env = { ...(await environment()), ...(await networkEnvironment()) }
  watch?.signal.throwIfAborted()
  const limit = AbortSignal.timeout(watch ? SIGN_IN_LIMIT_MS : SIGN_OUT_LIMIT_MS)
  const signal = watch ? AbortSignal.any([watch.signal, limit]) : limit
  const child = spawn(file, args, {
    cwd: os.homedir(),
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    signal,
  })
  const { readPage = readAddress } = watch ?? {}
  let output = ''
  let isPageKnown = false
  const read = (text: string) => {
    output = (output + text).slice(-MAX_OUTPUT)
    const page = isPageKnown ? null : readPage(stripVTControlCharacters(output))
    if (!page) return
    isPageKnown = true
    watch?.onPage(page)
  }
  child.stdout.setEncoding('utf8').on('data', read)
  child.stderr.setEncoding('utf8').on('data', read)
  const code = await new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', resolve)
  })
  if (code === 0) return
  const said = redactSensitiveText(stripVTControlCharacters(output).replace(/https:\/\/\S+/g, ''))
    .trim()
    .split('\n')
    .at(-1)
  throw new Error(said || `the program ended with code ${code}`)
}

function readAddress(output: string): LoginPage | null {
  const address = /https:\/\/\S+(?=\s)/.exec(output)?.[0]
  return address ? { address } : null
}
