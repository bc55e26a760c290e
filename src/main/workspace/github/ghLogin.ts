import type { GithubLoginObstacle, GithubLoginResult, GithubLoginStep, LoginPage } from '@marnu/maker-shared/channels'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Network } from '../../foundation/network'
import { type Program, ProgramUnavailableError } from '../../foundation/publishedProgram'
import { runLogin } from '../../foundation/runLogin'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { INSTALL_PROGRESS_MS, LOGIN_LIMIT_MS } from './limits'

export interface GhLoginOptions {
  readonly program: Program
  readonly host: string
  readonly network: Pick<Network, 'resolveProxy'>
  readonly logger: Logger
}

/** Has GitHub's program log the user in by a code, and fetches the program first where there is none. */
export function createGhLogin({ program, host, network, logger }: GhLoginOptions) {
  let running: AbortController | undefined

  async function install(signal: AbortSignal, tell: (step: GithubLoginStep) => void): Promise<void> {
    const report = () => tell({ kind: 'installing', percent: program.installPercent() ?? 0 })
    const timer = setInterval(report, INSTALL_PROGRESS_MS)
    report()
    try {
      await program.install(signal)
    } catch (error) {
      throw new InstallError(error)
    } finally {
      clearInterval(timer)
    }
  }

  async function logIn(signal: AbortSignal, tell: (step: GithubLoginStep) => void): Promise<void> {
    if (!(await program.find())) await install(signal, tell)
    const found = await program.find()
    if (!found) throw new InstallError('gh was installed and is not there')
    const proxy = await network.resolveProxy(`https://${host}`)
    const env = { ...process.env, GH_PROMPT_DISABLED: '1', ...(proxy && { HTTPS_PROXY: proxy }) }
    const args = ['auth', 'login', '--hostname', host, '--git-protocol', 'https', '--web']
    await runLogin(
      { file: found.path, args, env },
      {
        signal: AbortSignal.any([signal, timeLimit(LOGIN_LIMIT_MS)]),
        readPage: (output) => readCodePage(output, host),
        onPage: (page) => tell({ kind: 'page', ...page }),
      },
    )
  }

  return {
    async logIn(tell: (step: GithubLoginStep) => void): Promise<GithubLoginResult> {
      running?.abort()
      const own = new AbortController()
      running = own
      try {
        await logIn(own.signal, tell)
        return { ok: true }
      } catch (error) {
        if (own.signal.aborted) return { ok: false, reason: 'cancelled' }
        logger.warn('GitHub’s program did not log the user in', { error: errorText(error) })
        return explain(error)
      }
    },
    cancel: () => running?.abort(),
  }
}

class InstallError extends Error {
  readonly reason: GithubLoginObstacle
  constructor(cause: unknown) {
    super(errorText(cause), { cause })
    this.reason = cause instanceof ProgramUnavailableError ? cause.code : 'install-failed'
  }
}

/** Only what the program itself has said is shown as it is. */
function explain(error: unknown): GithubLoginResult {
  if (error instanceof InstallError) return { ok: false, reason: error.reason }
  const code = errorCode(error)
  if (code === undefined) return { ok: false, reason: 'failed', detail: errorText(error) }
  return { ok: false, reason: code === 'ABORT_ERR' ? 'late' : 'start-failed' }
}

/** The code to type in, and the page of this host that asks for it. */
export function readCodePage(output: string, host: string): LoginPage | null {
  const userCode = /\b[0-9A-Z]{4}-[0-9A-Z]{4}\b/.exec(output)?.[0]
  // The last word may go on.
  const words = output.split(/\s/).slice(0, -1)
  const address = words.find((word) => word.includes('https://'))?.replace(/^.*?(?=https:)/, '')
  return userCode && address && URL.parse(address)?.host === host ? { address, userCode } : null
}
