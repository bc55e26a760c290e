import { textOf } from '@marnu/maker-shared/records'
import { deviceLogin } from './deviceLogin'
import { askService, LoginEndedError } from './loginRequests'
import type { LoginService, LoginTokens, LoginTools } from './types'

/** Copilot answers only editors that it knows. */
const EDITOR = {
  'user-agent': 'GitHubCopilotChat/0.35.0',
  'editor-version': 'vscode/1.107.0',
  'editor-plugin-version': 'copilot-chat/0.35.0',
  'copilot-integration-id': 'vscode-chat',
}
/** A token is renewed before it ends. */
const EARLIER_MS = 300_000

/** The user signs in to GitHub. Its token lasts, and gets one for Copilot whenever that has run out. */
export function copilotLogin(clientId: string): LoginService {
  const github = deviceLogin({
    domains: ['githubcopilot.com'],
    codeAddress: 'https://github.com/login/device/code',
    tokenAddress: 'https://github.com/login/oauth/access_token',
    clientId,
    scope: 'read:user',
  })
  return {
    ...github,
    headers: EDITOR,
    async signIn(watch, tools) {
      const { access_token: githubToken } = await github.signIn(watch, tools)
      return copilotToken(githubToken, tools, watch.signal)
    },
    renew: copilotToken,
    addressFor({ access_token: token }) {
      const host = /(?:^|;)proxy-ep=proxy\.([\w.-]+)/.exec(token)?.[1]
      return host?.endsWith('.githubcopilot.com') ? `https://api.${host}` : undefined
    },
  }
}

async function copilotToken(
  githubToken: string,
  tools: Pick<LoginTools, 'fetch'>,
  signal?: AbortSignal,
): Promise<LoginTokens> {
  const headers = { ...EDITOR, authorization: `Bearer ${githubToken}` }
  const { status, body } = await askService(
    tools,
    'https://api.github.com/copilot_internal/v2/token',
    { headers },
    signal,
  )
  const token = textOf(body.token)
  const { expires_at: seconds } = body
  if (status === 401) throw new LoginEndedError('copilot_token_exchange_failed')
  if (status >= 300 || !token || typeof seconds !== 'number' || !Number.isFinite(seconds)) {
    throw new Error('copilot_token_exchange_failed')
  }
  return { access_token: token, refresh_token: githubToken, expires_at: seconds * 1000 - EARLIER_MS }
}
