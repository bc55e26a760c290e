import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { LoginPage } from '@marnu/maker-shared/channels'
import { runLogin } from '../../foundation/runLogin'
import { timeLimit } from '../../foundation/timeLimit'
import type { LoginWatch } from '../../providers'
import type { AgentDeps } from '../types'

export type LoginProgramDeps = Pick<AgentDeps, 'environment' | 'networkEnvironment'> & {
  readonly binaries: Pick<AgentDeps['binaries'], 'ensure'>
}

const SIGN_IN_LIMIT_MS = 15 * 60_000
const SIGN_OUT_LIMIT_MS = 30_000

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
  const limit = timeLimit(watch ? SIGN_IN_LIMIT_MS : SIGN_OUT_LIMIT_MS)
  const signal = watch ? AbortSignal.any([watch.signal, limit]) : limit
  await runLogin({ file, args, env }, { signal, readPage: watch?.readPage ?? readAddress, onPage: watch?.onPage })
}

function readAddress(output: string): LoginPage | null {
  // The last word may still be on its way.
  const word = output
    .split(/\s/)
    .slice(0, -1)
    .find((one) => one.includes('https://'))
  return word ? { address: word.slice(word.indexOf('https://')) } : null
}
