import { isRecord } from '@marnu/maker-shared/records'
import type { UsageReport } from '../types'
import { deviceLogin } from './deviceLogin'
import { askService, refusalOf } from './loginRequests'
import type { LoginService } from './types'

const BILLING = 'https://cli-chat-proxy.grok.com/v1/billing?format=credits'
const WEEK = 7 * 24 * 60

export const xaiLogin = (clientId: string): LoginService => ({
  ...deviceLogin({
    domains: ['api.x.ai'],
    codeAddress: 'https://auth.x.ai/oauth2/device/code',
    tokenAddress: 'https://auth.x.ai/oauth2/token',
    clientId,
    scope: 'openid profile email offline_access grok-cli:access api:access',
  }),
  async readUsage(proof, tools) {
    const answer = await askService(tools, BILLING, { headers: { ...proof, 'x-xai-token-auth': 'xai-grok-cli' } })
    if (answer.status >= 400) throw refusalOf(answer)
    return readCredits(answer.body, tools.now())
  },
})

/** How much of the plan's credits is used. The service leaves the figure out as long as it is zero. */
function readCredits({ config, ...plain }: Readonly<Record<string, unknown>>, now: number): UsageReport {
  const credits = isRecord(config) ? config : plain
  const { currentPeriod, billingPeriodEnd, creditUsagePercent: told } = credits
  const { type, end } = isRecord(currentPeriod) ? currentPeriod : {}
  const resetsAtMs = Date.parse(String(end ?? billingPeriodEnd))
  const isWeekly = String(type).endsWith('WEEKLY')
  const isUntouched = told === undefined && isWeekly && resetsAtMs > now
  const usedPercent = isUntouched ? 0 : told
  const isKnown = typeof usedPercent === 'number' && Number.isFinite(usedPercent)
  const length = { ...(isWeekly && { minutes: WEEK }), ...(resetsAtMs > now && { resetsAtMs }) }
  return { windows: isKnown ? [{ id: 'credits', usedPercent, ...length }] : [], isComplete: true }
}
