/*
 * Checks and converts the values that a plug-in binds to a statement, and turns bytes in results
 * back into a form that JSON can carry. A bad value is reported as a reason, not thrown.
 */
import { isRecord } from '@marnu/maker-shared/records'

export type ParameterAnswer =
  { readonly ok: true; readonly args: readonly unknown[] } | { readonly ok: false; readonly reason: string }

/** What a statement gets. Bytes come and go as `{ base64: '…' }`, since messages are JSON. */
export function normalizeParameters(params: unknown): ParameterAnswer {
  const refuse = (reason: string): ParameterAnswer => ({ ok: false, reason })
  if (params === undefined || params === null) return { ok: true, args: [] }
  const isNamed = isRecord(params)
  if (!isNamed && !Array.isArray(params)) return refuse('params 只接受数组或命名参数对象')
  const entries = Object.entries(params).map(([key, value]) => [key, bindable(value)] as const)
  // Keys come without the prefix they have in the SQL: 'id' passes, ':id' and '1st' don't.
  const unnamable = isNamed && entries.find(([key]) => !/^[A-Za-z_]\w*$/.test(key))
  if (unnamable) return refuse(`命名参数键非法:${unnamable[0].slice(0, 100)}(SQL 里写 :id,参数键写 id)`)
  // Undefined is the mark of bindable for a refusal. It can't be confused with null, which binds
  // as NULL; true or a nested array ends here.
  const unbindable = entries.find(([, value]) => value === undefined)
  if (unbindable) {
    return refuse(`参数类型不可绑定:${typeof (params as Readonly<Record<string, unknown>>)[unbindable[0]]}`)
  }
  // To be spread into the call: { id: 1 } gives one object as the only argument, [1, 'a'] gives
  // two arguments.
  return { ok: true, args: isNamed ? [Object.fromEntries(entries)] : entries.map(([, value]) => value) }
}

function bindable(value: unknown): string | number | bigint | Uint8Array | null | undefined {
  if (value === null || ['string', 'number', 'bigint'].includes(typeof value)) return value as string
  if (value instanceof Uint8Array) return value
  if (isRecord(value) && typeof value.base64 === 'string') return Buffer.from(value.base64, 'base64')
  return undefined
}

/** A value as a message can hold it. */
export const readable = (value: unknown): unknown =>
  value instanceof Uint8Array ? { base64: Buffer.from(value).toString('base64') } : value
