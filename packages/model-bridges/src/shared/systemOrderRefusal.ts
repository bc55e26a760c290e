import { isObject, parseJson } from './json'

const MAX_NESTING = 3
/** The pattern takes its time with long texts. */
const MAX_SENTENCE = 2000
const SYSTEM_FIRST = /system\b.*\b(beginning|begin|start|first)\b|\b(only|first)\b.*\bsystem (message|prompt|role)/is

/** Some models take a system message only as the very first one, and say so in a refusal. */
export function isSystemOrderRefusal(status: number, bodyText: string): boolean {
  if (status !== 400) return false
  let text = bodyText
  // Gateways put the refusal of the service behind them into their own message.
  for (let depth = 0; depth < MAX_NESTING; depth++) {
    const body = parseJson(text)
    const error = isObject(body) && isObject(body.error) ? body.error : undefined
    if (typeof error?.message !== 'string') return false
    if (!isObject(parseJson(error.message))) return SYSTEM_FIRST.test(error.message.slice(0, MAX_SENTENCE))
    text = error.message
  }
  return false
}
