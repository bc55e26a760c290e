import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { isHttpsAt } from '../foundation/download'

/** Where people pay. */
const PAYMENT_DOMAINS = ['stripe.com', 'alipay.com', 'tenpay.com', 'wechatpay.com']

/** The user's browser is led to nobody but the service itself and those with whom it lets people pay. */
export function isAllowedBillingRedirectUrl(address: string, serviceAddress: string): boolean {
  const url = parseProviderUrl(address)
  if (!url || address.length > 4096) return false
  return url.origin === parseProviderUrl(serviceAddress)?.origin || isHttpsAt(address, PAYMENT_DOMAINS)
}
