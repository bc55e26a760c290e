import { randomUUID } from 'node:crypto'
import {
  type CustomToolServer,
  type CustomToolServerInput,
  type SavedToolServer,
  TOOL_SERVER_TRANSPORTS,
  type ToolServerTransport,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { isToolServerName } from '@marnu/maker-shared/toolServerNames'
import type { SecretIo } from '../../accounts/types'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'

interface Row {
  readonly id: string
  readonly name: string
  readonly transport: string
  readonly url: string
  readonly headers: string
  readonly updatedAt: number
}

/** A server with all that its requests need. */
export interface ReachableServer {
  readonly id: string
  readonly name: string
  readonly transport: ToolServerTransport
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  /** Another one when anything of it has changed. */
  readonly generation: string
}

interface ServerSecret {
  readonly token?: string
  readonly headers?: Readonly<Record<string, string>>
}

const SELECT = 'SELECT id, name, transport, url, headers, updated_at AS updatedAt FROM custom_mcp_servers'
const ORDER = 'ORDER BY sort_order, created_at'

/** The user's servers: their places in the database, what opens them in the secret store. */
export class CustomServerRecords {
  readonly #secrets: SecretIo
  readonly #captureOwner: () => OwnerWork

  constructor(secrets: SecretIo, captureOwner: () => OwnerWork) {
    this.#secrets = secrets
    this.#captureOwner = captureOwner
  }

  async list(): Promise<readonly CustomToolServer[]> {
    const rows = await this.#captureOwner().db.query<Row>(`${SELECT} ${ORDER}`)
    return rows.map((row) => this.#describe(row))
  }

  async listReachable(): Promise<readonly ReachableServer[]> {
    const rows = await this.#captureOwner().db.query<Row>(`${SELECT} ${ORDER}`)
    return rows.map((row) => this.#reach(row))
  }

  async find(id: string): Promise<ReachableServer | null> {
    const row = await this.#captureOwner().db.queryOne<Row>(`${SELECT} WHERE id = ?`, [id])
    return row ? this.#reach(row) : null
  }

  async create(value: unknown): Promise<SavedToolServer> {
    const input = parseInput(value)
    const id = randomUUID()
    const owner = this.#captureOwner()
    await this.#requireFreeName(owner, input.name, id)
    const now = Date.now()
    await owner.db.exec(
      `INSERT INTO custom_mcp_servers (id, name, transport, url, headers, sort_order, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, (SELECT coalesce(max(sort_order), -1) + 1 FROM custom_mcp_servers), ?, ?)`,
      [id, input.name, input.transport, input.url, namesOf(input), now, now],
    )
    return this.#finish(id, input)
  }

  async update(id: string, value: unknown): Promise<SavedToolServer | null> {
    const input = parseInput(value)
    const owner = this.#captureOwner()
    await this.#requireFreeName(owner, input.name, id)
    const { changes } = await owner.db.exec(
      'UPDATE custom_mcp_servers SET name = ?, transport = ?, url = ?, headers = ?, updated_at = max(?, updated_at + 1) WHERE id = ?',
      [input.name, input.transport, input.url, namesOf(input), Date.now(), id],
    )
    return changes ? this.#finish(id, input) : null
  }

  async remove(id: string): Promise<void> {
    await this.#captureOwner().db.exec('DELETE FROM custom_mcp_servers WHERE id = ?', [id])
    this.#secrets.remove(secretKey(id))
  }

  /** Two servers of one name would be one to the agents. */
  async #requireFreeName(owner: OwnerWork, name: string, id: string): Promise<void> {
    const taken = await owner.db.queryOne(
      'SELECT id FROM custom_mcp_servers WHERE lower(name) = lower(?) AND id <> ?',
      [name, id],
    )
    if (taken) throwIpcError('ALREADY_EXISTS', 'another server has this name')
  }

  async #finish(id: string, input: CustomToolServerInput): Promise<SavedToolServer> {
    const before = this.#readSecret(id)
    const token = input.token === undefined ? before.token : input.token?.trim() || undefined
    const headers = Object.fromEntries(
      input.headers.map(({ name, value }) => [name, value ?? before.headers?.[name] ?? '']),
    )
    const isNeeded = token !== undefined || input.headers.length > 0
    if (!isNeeded) this.#secrets.remove(secretKey(id))
    const secret: ServerSecret = { headers, ...(token && { token }) }
    const isSecretKept = !isNeeded || this.#secrets.write(secretKey(id), JSON.stringify(secret))
    const row = await this.#captureOwner().db.queryOne<Row>(`${SELECT} WHERE id = ?`, [id])
    if (!row) throwIpcError('NOT_FOUND', 'the server has been removed')
    return { server: this.#describe(row), isSecretKept }
  }

  #describe({ id, name, transport, url, headers }: Row): CustomToolServer {
    const headerNames = Object.keys(parseJsonRecord(headers) ?? {})
    return { id, name, transport: readTransport(transport), url, headerNames, hasToken: !!this.#readSecret(id).token }
  }

  #reach({ id, name, transport, url, updatedAt }: Row): ReachableServer {
    const { token, headers = {} } = this.#readSecret(id)
    return {
      ...{ id, name, transport: readTransport(transport), url, generation: `${id} ${updatedAt}` },
      headers: { ...headers, ...(token && { authorization: `Bearer ${token}` }) },
    }
  }

  #readSecret(id: string): ServerSecret {
    const { token, headers } = parseJsonRecord(this.#secrets.read(secretKey(id))) ?? {}
    return {
      ...(typeof token === 'string' && { token }),
      ...(isRecord(headers) && { headers: headers as Readonly<Record<string, string>> }),
    }
  }
}

const secretKey = (id: string) => `custom_mcp_server_${id}`

const readTransport = (value: string): ToolServerTransport =>
  TOOL_SERVER_TRANSPORTS.find((transport) => transport === value) ?? 'http'

/** The values lie in the secret store: any of them can open something. */
const namesOf = ({ headers }: CustomToolServerInput) =>
  JSON.stringify(Object.fromEntries(headers.map(({ name }) => [name, ''])))

function parseInput(value: unknown): CustomToolServerInput {
  const { name, transport, url, headers, token } = requireObject(value, 'server')
  const text = requireString(name, 'name').trim()
  if (!isToolServerName(text)) throwIpcError('INVALID_PARAMS', 'no tool can have a name that begins like this')
  const list = Array.isArray(headers) ? headers : []
  return {
    name: text,
    transport: requireEnum(transport, TOOL_SERVER_TRANSPORTS, 'transport'),
    url: parseAddress(requireString(url, 'url').trim()),
    headers: list.map((header) => {
      const { name: headerName, value: headerValue } = requireObject(header, 'header')
      const named = requireString(headerName, 'header name').trim()
      if (!/^[\w!#$%&'*+.^`|~-]+$/.test(named)) throwIpcError('INVALID_PARAMS', `"${named}" is no name of a header`)
      if (headerValue === undefined) return { name: named }
      const said = requireString(headerValue, 'header value').trim()
      if (/[^\t\x20-\x7e\x80-\xff]/.test(said)) throwIpcError('INVALID_PARAMS', `the value of "${named}" can't be sent`)
      return { name: named, value: said }
    }),
    ...(token === null ? { token } : token !== undefined && { token: requireString(token, 'token') }),
  }
}

function parseAddress(text: string): string {
  const url = URL.canParse(text) ? new URL(text) : undefined
  if (!url || !/^https?:$/.test(url.protocol))
    throwIpcError('INVALID_PARAMS', 'the address must begin with http:// or https://')
  if (url.username || url.password)
    throwIpcError('INVALID_PARAMS', 'a login belongs into the token, not into the address')
  return url.href
}
