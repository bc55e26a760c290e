/*
 * Translates the settings of one MCP server between Claude Code and Codex, each way by a function
 * without side effects. Both take an unchecked value, set aside the fields they know, and name the
 * rest in a note. A result without a server means that the notes say why. The small helpers at the
 * end turn fields into pairs and pairs back into fields, leaving out a field that would be empty.
 */
import type { ConversionNote } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'

// Claude Code fills in variables wherever they stand; Codex names them in settings of their own.

export interface ConvertedServer {
  /** Missing: it can't be carried over. */
  readonly server?: JsonRecord
  readonly notes: readonly ConversionNote[]
}

const WHOLE_VARIABLE = /^\$\{(\w+)\}$/
const BEARER_VARIABLE = /^Bearer \$\{(\w+)\}$/
/**
 * Unlike the two above, this finds a variable anywhere in a text, and also one with a default such
 * as ${PORT:-80}. The bounds on the lengths limit how far a match is tried from each start.
 */
const VARIABLE = /\$\{\w{1,200}(?::-[^}]{0,1000})?\}/

export const isDisabled = (server: unknown) =>
  isRecord(server) && (server.disabled === true || server.enabled === false)

/**
 * Sorts the variables by what Codex has a setting for. With env { TOKEN: '${TOKEN}', MODE: 'fast'
 * }, MODE stays in env and TOKEN goes to env_vars. What fits no setting makes the whole server
 * fail with a note, rather than being dropped.
 */
export function toCodexServer(name: string, server: unknown): ConvertedServer {
  if (!isRecord(server) || !/^[\w-]+$/.test(name)) return { notes: [{ reason: 'unknown-kind', name }] }
  const { type, command, args, env, url, headers, disabled: _, enabled: __, ...others } = server
  const notes = leftOut(name, others)
  const isLocal = typeof command === 'string'
  if (!isLocal && (typeof url !== 'string' || type === 'sse')) return { notes: [{ reason: 'unknown-kind', name }] }
  const variables = textsOf(isLocal ? env : headers)
  // A value with a default, or with a variable amid other text, counts as plain here and is caught
  // by the VARIABLE test on the finished result.
  const plain = variables.filter(([, value]) => !WHOLE_VARIABLE.test(value) && !BEARER_VARIABLE.test(value))
  const ownName = ([key, value]: readonly [string, string]) => WHOLE_VARIABLE.exec(value)?.[1] === key
  const converted = isLocal
    ? {
        command,
        ...(Array.isArray(args) && { args }),
        ...recordOf('env', plain),
        ...listOf(
          'env_vars',
          variables.filter(ownName).map(([key]) => key),
        ),
      }
    : {
        url,
        ...recordOf('http_headers', plain),
        ...recordOf(
          'env_http_headers',
          variables.flatMap(([key, value]) => named(key, WHOLE_VARIABLE.exec(value))),
        ),
        ...bearer(variables),
      }
  // A variable under another name, or within a text, stays empty in Codex: the server would start wrongly.
  const isRenamed = isLocal && variables.some((one) => !plain.includes(one) && !ownName(one))
  // The bearer setting has no place for a header name, so a bearer variable under X-Key, say,
  // would vanish without this check.
  const isElsewhere = !isLocal && variables.some(([key, value]) => BEARER_VARIABLE.test(value) && !isAuthorization(key))
  if (isRenamed || isElsewhere || VARIABLE.test(JSON.stringify(converted))) {
    return { notes: [{ reason: 'variables', name }] }
  }
  return { server: converted, notes }
}

/**
 * The way back needs no refusal over variables: env_vars ['TOKEN'] becomes env { TOKEN: '${TOKEN}'
 * }, and a bearer variable KEY becomes the Authorization header 'Bearer ${KEY}'. Where a name
 * comes twice, the later pair wins, so a passed-on variable beats a fixed value in env.
 */
export function toClaudeServer(name: string, server: unknown): ConvertedServer {
  if (!isRecord(server)) return { notes: [{ reason: 'unknown-kind', name }] }
  const { command, args, env, env_vars, url, http_headers, env_http_headers, bearer_token_env_var, ...others } = server
  const { enabled: _, ...settings } = others
  const notes = leftOut(name, settings)
  // The switch itself isn't carried over, so a server that was off would come out on; the note
  // tells the user.
  if (isDisabled(server)) notes.push({ reason: 'turned-on', name })
  if (typeof command === 'string') {
    const passedOn = (Array.isArray(env_vars) ? env_vars : []).filter((one) => typeof one === 'string')
    const variables = [...textsOf(env), ...passedOn.map((key) => [key, `\${${key}}`] as const)]
    return { server: { command, ...(Array.isArray(args) && { args }), ...recordOf('env', variables) }, notes }
  }
  if (typeof url !== 'string') return { notes: [{ reason: 'unknown-kind', name }] }
  const headers = [
    ...textsOf(http_headers),
    ...textsOf(env_http_headers).map(([key, variable]) => [key, `\${${variable}}`] as const),
    ...(typeof bearer_token_env_var === 'string'
      ? [['Authorization', `Bearer \${${bearer_token_env_var}}`] as const]
      : []),
  ]
  return { server: { type: 'http', url, ...recordOf('headers', headers) }, notes }
}

/** What a server is given can be secret: only the names are shown. */
export function withoutSecrets(servers: JsonRecord): JsonRecord {
  const hide = (value: unknown) =>
    isRecord(value) ? Object.fromEntries(Object.keys(value).map((key) => [key, '…'])) : value
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => {
      const fields = Object.entries(isRecord(server) ? server : {})
      // The field env_http_headers stays as it is, since it holds names of variables and not their
      // values.
      const shown = fields.map(([key, value]) => [
        key,
        /^(?:env|headers|http_headers)$/.test(key) ? hide(value) : value,
      ])
      return [name, Object.fromEntries(shown)]
    }),
  )
}

type Pairs = readonly (readonly [string, string])[]

const leftOut = (name: string, others: JsonRecord): ConversionNote[] =>
  Object.keys(others).length ? [{ reason: 'settings', name, settings: Object.keys(others) }] : []

const textsOf = (value: unknown): [string, string][] =>
  Object.entries(isRecord(value) ? value : {}).flatMap(([key, text]) => (typeof text === 'string' ? [[key, text]] : []))

/**
 * Gives an empty object for no pairs, so that spreading it adds no key at all.
 */
const recordOf = (key: string, pairs: Pairs) => (pairs.length ? { [key]: Object.fromEntries(pairs) } : {})
const listOf = (key: string, names: readonly string[]) => (names.length ? { [key]: names } : {})
const named = (key: string, match: RegExpExecArray | null): Pairs => (match?.[1] ? [[key, match[1]]] : [])
const isAuthorization = (header: string) => header.toLowerCase() === 'authorization'

/**
 * Header names are compared without regard to case, but the value must match exactly: 'Bearer
 * ${KEY}' gives KEY, and anything else gives no setting.
 */
function bearer(headers: Pairs): JsonRecord {
  const value = headers.find(([key]) => isAuthorization(key))?.[1] ?? ''
  const variable = BEARER_VARIABLE.exec(value)?.[1]
  return variable ? { bearer_token_env_var: variable } : {}
}
