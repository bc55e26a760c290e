/*
 * Signs the user in and out by starting an agent's own program and waiting for it to end. The
 * returned lookup picks a provider's entry, whose commands go through run; it gets the program,
 * reads its output for the page to open and turns a bad end into an error. Claude's commands then
 * look again at who is logged in, which a failed run skips.
 */
import { spawn } from 'node:child_process'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { LoginProgram } from '../providers'

export interface LoginProgramOptions {
  /** The agent's program; it is fetched when there is none. */
  readonly program: (agent: AgentKind) => Promise<string>
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  /** Looks again who is logged in with Claude Code. */
  readonly refreshClaudeLogin: () => Promise<unknown>
  readonly listClaudeModels: NonNullable<LoginProgram['listModels']>
}

const SIGN_IN_LIMIT_MS = 15 * 60_000
const SIGN_OUT_LIMIT_MS = 30_000
const MAX_OUTPUT = 8000

/** The logins that the agents' own programs keep. They open the browser themselves and wait for it. */
export function createLoginPrograms(options: LoginProgramOptions): (providerId: string) => LoginProgram | null {
  const claude = async (args: readonly string[], watch?: Watch) => {
    await run(options, 'claude-code', ['auth', ...args], watch)
    await options.refreshClaudeLogin()
  }
  const codex = (args: readonly string[], watch?: Watch) => run(options, 'codex', args, watch)
  const programs: Readonly<Record<string, LoginProgram>> = {
    anthropic: {
      signIn: (watch) => claude(['login', '--claudeai'], watch),
      signOut: () => claude(['logout']),
      listModels: options.listClaudeModels,
    },
    openai: {
      signIn: (watch) => codex(['login'], watch),
      signOut: () => codex(['logout']),
    },
  }
  // An id such as constructor would otherwise find what each object inherits.
  return (providerId) => (Object.hasOwn(programs, providerId) ? (programs[providerId] ?? null) : null)
}

type Watch = Parameters<LoginProgram['signIn']>[0]

async function run(
  { program, environment }: LoginProgramOptions,
  agent: AgentKind,
  args: readonly string[],
  watch?: Watch,
): Promise<void> {
  const file = await program(agent)
  const env = await environment()
  // Getting the program may take long; a sign-in given up meanwhile must not start it.
  watch?.signal.throwIfAborted()
  const limit = AbortSignal.timeout(watch ? SIGN_IN_LIMIT_MS : SIGN_OUT_LIMIT_MS)
  const signal = watch ? AbortSignal.any([watch.signal, limit]) : limit
  const child = spawn(file, args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true, signal })
  let output = ''
  let isPageKnown = false
  const read = (text: string) => {
    output = (output + text).slice(-MAX_OUTPUT)
    // White space must follow, or an address cut off at the end of a chunk would be passed on
    // half.
    const address = /https:\/\/\S+(?=\s)/.exec(output)?.[0]
    if (!address || isPageKnown) return
    isPageKnown = true
    watch?.onPage(address)
  }
  child.stdout.setEncoding('utf8').on('data', read)
  child.stderr.setEncoding('utf8').on('data', read)
  // An abort or the time limit comes as error; close waits until both pipes are read, so the last
  // words are in output.
  const code = await new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', resolve)
  })
  if (code === 0) return
  const said = redactSensitiveText(output.replace(/https:\/\/\S+/g, ''))
    .trim()
    .split('\n')
    .at(-1)
  // A program that a signal ended has the code null.
  throw new Error(said || `the program ended with code ${code}`)
}
