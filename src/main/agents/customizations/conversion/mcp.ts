/*
 * Plans the merge of MCP servers between the JSON form, under `mcpServers`, and the TOML form,
 * under `mcp_servers`. Each direction reads source and target and hands their servers to
 * `addServers`, along with the function that converts a single one. A server whose name the target
 * already has is left alone, and the target's other settings are kept. The JSON helpers also serve
 * the conversion of hooks and the planning.
 */
import { isDeepStrictEqual } from 'node:util'
import type { ConversionNote } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { parse as parseToml, stringify as toToml } from 'smol-toml'
import { errorText } from '../../../foundation/errorCode'
import type { ProjectFiles } from './project'
import { type ConvertedServer, isDisabled, toClaudeServer, toCodexServer, withoutSecrets } from './servers'
import { type Conversion, failed, skipped } from './types'

interface Paths {
  readonly source: string
  readonly target: string
}

/** The servers of `.mcp.json` for Codex. */
export function importJsonIntoToml(project: ProjectFiles, { source, target }: Paths): Conversion {
  // A source that is missing or can't be parsed is skipped with one and the same detail, whereas a
  // target that can't be parsed is a failure.
  const servers = readJson(() => project.readText(source))
  if (!servers) return skipped('customizations.conversion.details.noSourceJson')
  const offered = recordIn(servers, 'mcpServers')
  if (!Object.keys(offered).length) return skipped('customizations.conversion.details.noServersJson')
  let before: string | null
  let settings: JsonRecord
  try {
    // A missing target is parsed as empty text and gives empty settings, while `before` stays null
    // to mark the file as new.
    before = project.readText(target)
    settings = parseToml(before ?? '')
  } catch (error) {
    return failed('customizations.conversion.details.targetToml', errorText(error))
  }
  const existing = recordIn(settings, 'mcp_servers')
  const disabled = Object.keys(offered).filter((name) => isDisabled(offered[name]))
  const turnedOff = disabled.map((name): ConversionNote => ({ reason: 'turned-off', name }))
  // Servers that are turned off are taken out before the comparison with the target, so each of
  // them gets only its `turned-off` note.
  const enabled = Object.fromEntries(Object.entries(offered).filter(([name]) => !disabled.includes(name)))
  const { added, notes } = addServers(enabled, existing, toCodexServer)
  const allNotes = [...turnedOff, ...notes]
  const count = Object.keys(added).length
  if (!count) {
    return disabled.length
      ? skipped('customizations.conversion.details.existingOrDisabled', allNotes, { count: disabled.length })
      : skipped('customizations.conversion.details.existing', allNotes)
  }
  // Two versions of the table are passed: the full one for writing the file anew, and only the new
  // servers for putting them at the end.
  const content = addToToml(before ?? '', settings, { mcp_servers: { ...existing, ...added } }, { mcp_servers: added })
  // The planned content keeps the values that the servers need; only this text for the page goes
  // through `withoutSecrets` and the redaction.
  const shown = redactSensitiveText(toToml({ mcp_servers: withoutSecrets(added) }))
  return {
    files: [{ path: target, content, before, shown }],
    notes: allNotes,
    outcome: {
      status: 'success',
      detail: { key: 'customizations.conversion.details.serversAdded', values: { count } },
    },
  }
}

/** The servers of Codex for `.mcp.json`. */
export function importTomlIntoJson(project: ProjectFiles, { source, target }: Paths): Conversion {
  let settings: JsonRecord
  try {
    settings = parseToml(project.readText(source) ?? '')
  } catch (error) {
    return failed('customizations.conversion.details.sourceToml', errorText(error))
  }
  const offered = recordIn(settings, 'mcp_servers')
  if (!Object.keys(offered).length) return skipped('customizations.conversion.details.noServersToml')
  let before: string | null
  let content: JsonRecord
  try {
    before = project.readText(target)
    content = parseObject(before)
  } catch (error) {
    return failed('customizations.conversion.details.targetJson', errorText(error))
  }
  // Existing servers are spread before the added ones, and the names never overlap because
  // `addServers` leaves out those already there.
  const existing = recordIn(content, 'mcpServers')
  const { added, notes } = addServers(offered, existing, toClaudeServer)
  const count = Object.keys(added).length
  if (!count) return skipped('customizations.conversion.details.existing', notes)
  const shown = { mcpServers: withoutSecrets(added) }
  return {
    files: [
      {
        path: target,
        content: toJson({ ...content, mcpServers: { ...existing, ...added } }),
        before,
        shown: redactSensitiveText(toJson(shown)),
      },
    ],
    notes,
    outcome: {
      status: 'success',
      detail: { key: 'customizations.conversion.details.serversAdded', values: { count } },
    },
  }
}

/** A missing or empty file holds nothing; anything but a record is a fault. */
export function parseObject(text: string | null): JsonRecord {
  // A leading byte order mark is removed because `JSON.parse` rejects it. `trim` counts it as
  // white space, so a file with nothing else in it is empty too.
  const content: unknown = text?.trim() ? JSON.parse(text.replace(/^\uFEFF/, '')) : {}
  if (!isRecord(content)) throw new Error('it holds no object')
  return content
}

export const toJson = (content: JsonRecord) => `${JSON.stringify(content, null, 2)}\n`

function readJson(read: () => string | null): JsonRecord | undefined {
  try {
    const text = read()
    return text === null ? undefined : parseObject(text)
  } catch {
    return undefined
  }
}

function recordIn(content: JsonRecord, key: string): JsonRecord {
  const value = content[key]
  return isRecord(value) ? value : {}
}

function addServers(
  offered: JsonRecord,
  existing: JsonRecord,
  convert: (name: string, server: unknown) => ConvertedServer,
) {
  const notes: ConversionNote[] = []
  const added: Record<string, JsonRecord> = {}
  for (const [name, server] of Object.entries(offered)) {
    // Only the record's own keys count, so a server named `constructor` isn't mistaken for one
    // that exists.
    if (Object.hasOwn(existing, name)) {
      notes.push({ reason: 'already-there', name })
      continue
    }
    const converted = convert(name, server)
    // Notes are kept even if the conversion yields no server, as they are then the only trace of
    // it.
    notes.push(...converted.notes)
    if (converted.server) added[name] = converted.server
  }
  return { added, notes }
}

/** Put at the end, so that comments and order stay. Where the file doesn't allow that, it is written anew. */
function addToToml(text: string, settings: JsonRecord, merged: JsonRecord, addition: JsonRecord): string {
  const wanted = { ...settings, ...merged }
  // To `a = 1` without a final line break, one is added, then an empty line, then the new tables.
  // An empty file gets the tables alone.
  const appended = `${text}${text && !text.endsWith('\n') ? '\n' : ''}${text.trim() ? '\n' : ''}${toToml(addition)}`
  try {
    // The joined text is used only if it parses to exactly what is wanted. Where the file has
    // `mcp_servers = { … }` inline, TOML forbids adding tables to it, so parsing throws and the
    // file is written anew, without its comments.
    if (isDeepStrictEqual(plain(parseToml(appended)), plain(wanted))) return appended
  } catch {
    // The servers stand there in a form that can't be continued.
  }
  return toToml(wanted)
}

/**
 * The strict comparison looks at prototypes as well. The detour through JSON turns both sides into
 * ordinary objects and drops undefined values, so that only the data decides.
 */
const plain = (value: unknown): unknown => JSON.parse(JSON.stringify(value))
