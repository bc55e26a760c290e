import { copilotLogin } from './copilot'
import { deviceLogin } from './deviceLogin'
import { minimaxLogin } from './minimax'
import { openRouterLogin } from './openRouter'
import type { LoginService } from './types'
import { xaiLogin } from './xai'

type Environment = Readonly<Record<string, string | undefined>>

/**
 * By the provider that a login connects. All of it is fixed here: whoever could change the addresses would get the logins.
 * Some services give programs a client id only on registration. Theirs come from the environment, and without one the
 * service is not offered.
 */
export function loginServices(env: Environment): ReadonlyMap<string, LoginService> {
  const { TOVRA_COPILOT_CLIENT_ID: copilotId, TOVRA_MINIMAX_CLIENT_ID: minimaxId, TOVRA_XAI_CLIENT_ID: xaiId } = env
  const xaiPort = Number(env.TOVRA_XAI_REDIRECT_PORT) || undefined
  const services: Readonly<Record<string, LoginService | undefined | ''>> = {
    openrouter: openRouterLogin,
    'github-copilot': copilotId && copilotLogin(copilotId),
    nous: deviceLogin({
      domains: ['inference-api.nousresearch.com'],
      codeAddress: 'https://portal.nousresearch.com/api/oauth/device/code',
      tokenAddress: 'https://portal.nousresearch.com/api/oauth/token',
      clientId: 'hermes-cli',
      scope: 'inference:invoke',
      refreshHeader: 'x-nous-refresh-token',
    }),
    'qwen-plan': deviceLogin({
      domains: ['api.qwen.ai'],
      codeAddress: 'https://auth.qwen.ai/api/oauth/device/code',
      tokenAddress: 'https://auth.qwen.ai/api/oauth/token',
      clientId: 'qwen-code-cli',
      scope: 'model:invoke profile:read',
    }),
    'minimax-plan': minimaxId && minimaxLogin(minimaxId),
    xai: xaiId && xaiLogin(xaiId, xaiPort),
  }
  return new Map(Object.entries(services).flatMap(([id, service]) => (service ? [[id, service] as const] : [])))
}
