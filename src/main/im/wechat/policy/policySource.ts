import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'

/** Where the makers say for which versions the connection is off. */
export interface PolicySource {
  readonly address: string
  /** Of Ed25519, as SubjectPublicKeyInfo in Base64. */
  readonly publicKey: string
  readonly helpPrefixes: readonly string[]
}

/** `TOVRA_WECHAT_POLICY`: without it nobody can switch the connection off. */
export function readPolicySource(text: string | undefined): PolicySource | null {
  const { address, publicKey, helpPrefixes } = parseJsonRecord(text?.trim()) ?? {}
  const [from, key] = [textOf(address), textOf(publicKey)]
  if (!from || !key || !URL.canParse(from)) return null
  const prefixes = Array.isArray(helpPrefixes) ? helpPrefixes.filter((prefix) => typeof prefix === 'string') : []
  return { address: from, publicKey: key, helpPrefixes: prefixes }
}
