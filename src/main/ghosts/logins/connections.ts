import { randomUUID } from 'node:crypto'
import { isIpAddress } from '../../foundation/addresses'
import type { LoginStore } from './store'

export interface ConnectionInput {
  readonly host: string
  readonly label: string | null
  readonly token: string
}

/** A server that the user runs or belongs to, as he writes it: its name, or an address there. Null for what is no such server. */
export function parseConnectionHost(text: string): string | null {
  const written = text.trim()
  const url = URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(written) ? written : `https://${written}`)
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return null
  const host = url.hostname.toLowerCase()
  const isName = host.length <= 253 && /^[a-z0-9-]+(?:\.[a-z0-9-]+)+$/.test(host)
  return isName && !isIpAddress(host) && !host.endsWith('.localhost') ? host : null
}

/** One for each server: another key for the same one takes its place. False when there are as many as may be. */
export async function upsertConnection(
  store: LoginStore,
  ghostKey: string,
  key: string,
  { host, label, token }: ConnectionInput,
  max: number,
): Promise<boolean> {
  let isStored = false
  await store.changeConnections(ghostKey, key, (all) => {
    const former = all.find((one) => one.host === host)
    isStored = former !== undefined || all.length < max
    if (!isStored) return all
    const next = { id: former?.id ?? randomUUID(), host, label, token, createdAt: former?.createdAt ?? Date.now() }
    return former ? all.map((one) => (one === former ? next : one)) : [...all, next]
  })
  return isStored
}
