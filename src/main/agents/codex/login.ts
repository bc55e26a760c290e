import type { SubscriptionAccount } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { DiscoveredModel } from '@marnu/model-providers/merge'
import { isReasoningEffort } from '@marnu/model-providers/registry'
import type { LoginProgram } from '../../providers'
import { type LoginProgramDeps, runLoginProgram } from '../shared/loginProgram'
import type { CodexHosts } from './appServer/hosts'
import { listCodexModels } from './appServer/queries'

export interface CodexLoginDeps extends LoginProgramDeps {
  readonly hosts: CodexHosts
  readonly onAccount: (account: SubscriptionAccount | null) => void
}

export interface CodexLogin extends LoginProgram {
  isLoggedIn(): Promise<boolean>
}

const PAGE_SIZE = 100

/** The user's ChatGPT login, which Codex keeps. */
export function createCodexLogin(deps: CodexLoginDeps): CodexLogin {
  const { hosts, onAccount } = deps

  async function ask<Result>(method: string, params: unknown): Promise<Result> {
    const { host, release } = await hosts.lease('own-login')
    try {
      return await host.request<Result>(method, params)
    } finally {
      release()
    }
  }

  async function readAccount(refreshToken: boolean): Promise<SubscriptionAccount | null> {
    const { account } = await ask<{ readonly account: unknown }>('account/read', { refreshToken })
    const known = isRecord(account) && account.type === 'chatgpt' ? accountOf(account) : null
    onAccount(known)
    return known
  }

  async function run(args: readonly string[], watch?: Parameters<LoginProgram['signIn']>[0]): Promise<void> {
    await runLoginProgram(deps, 'codex', args, watch)
    // A running process still has the login that it began with.
    await hosts.retire('own-login', 'the login with ChatGPT has changed')
    await readAccount(false)
  }

  return {
    isLoggedIn: async () => (await readAccount(false)) !== null,
    signIn: (watch) => run(['login'], watch),
    signOut: () => run(['logout']),
    async renew() {
      if (!(await readAccount(true))) throw new Error('Codex is not logged in with ChatGPT.')
    },
    async listModels() {
      const models = await listCodexModels((cursor) =>
        ask('model/list', { cursor, limit: PAGE_SIZE, includeHidden: false }),
      )
      return models.flatMap((model) => toModel(model) ?? [])
    },
  }
}

function accountOf({ email, planType }: Readonly<Record<string, unknown>>): SubscriptionAccount {
  const [address, plan] = [textOf(email), textOf(planType)]
  return { ...(address && { email: address }), ...(plan && plan !== 'unknown' && { plan }) }
}

function toModel(model: Readonly<Record<string, unknown>>): DiscoveredModel | undefined {
  const { model: id, displayName, supportedReasoningEfforts: efforts, serviceTiers } = model
  const name = textOf(id)
  if (!name) return undefined
  const levels = Array.isArray(efforts) ? efforts.map((one) => isRecord(one) && one.reasoningEffort) : []
  return {
    id: name,
    name: textOf(displayName) ?? name,
    efforts: levels.filter(isReasoningEffort),
    supportsFastMode: Array.isArray(serviceTiers) && serviceTiers.length > 0,
  }
}
