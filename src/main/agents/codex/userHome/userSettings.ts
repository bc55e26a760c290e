import fs from 'node:fs/promises'
import path from 'node:path'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { parse as parseToml } from 'smol-toml'
import { errorCode } from '../../../foundation/errorCode'

/**
 * What holds for whatever model and in whatever folder. Which model it is, how it is reached and what it may do is chosen in
 * the app.
 */
const TAKEN_OVER = [
  'agents',
  'allow_login_shell',
  'auto_review',
  'background_terminal_max_timeout',
  'compact_prompt',
  'developer_instructions',
  'experimental_compact_prompt_file',
  'features',
  'include_environment_context',
  'instructions',
  'mcp_oauth_callback_port',
  'mcp_oauth_callback_url',
  'mcp_oauth_credentials_store',
  'mcp_optional_startup_grace_ms',
  'memories',
  'model_instructions_file',
  'notify',
  'personality',
  'plugins',
  'project_doc_fallback_filenames',
  'project_doc_max_bytes',
  'shell_environment_policy',
  'skills',
  'tool_output_token_limit',
  'tool_suggest',
  'tools',
  'web_search',
]

const SETTINGS_FILE = 'config.toml'
/** How Codex calls what a thread is told. */
const TOLD_SETTINGS = path.resolve('/', '<session-flags>', SETTINGS_FILE)

/** Codex itself keeps it shorter. */
const MAX_SUMMARY = 40_000

/**
 * The user's settings for Codex, as a thread in another home can be told them. They may hold secrets and only go through the
 * pipe to Codex.
 */
export async function readUserSettings(home: string, otherHome: string): Promise<JsonRecord> {
  const settings = await readSettings(path.join(home, SETTINGS_FILE))
  const { profile } = settings
  const all =
    typeof profile === 'string'
      ? { ...settings, ...(await readSettings(path.join(home, `${profile}.config.toml`))) }
      : settings
  const taken = TAKEN_OVER.flatMap((name) => (all[name] === undefined ? [] : [[name, all[name]] as const]))
  const servers = isRecord(all.mcp_servers) ? Object.entries(all.mcp_servers) : []
  const hooks = isRecord(all.hooks) ? await withTrust(all.hooks, home, otherHome) : undefined
  const instructions = [textOf(all.developer_instructions), await readMemories(all, home)].filter(Boolean)
  return {
    ...Object.fromEntries(taken.map(([name, value]) => [name, withWholePaths(name, value, home)])),
    ...(instructions.length && { developer_instructions: instructions.join('\n\n') }),
    // A server may know the user only in their own home. The conversation can do without it.
    mcp_servers: Object.fromEntries(
      servers.map(([name, server]) => [name, isRecord(server) ? { ...server, required: false } : server]),
    ),
    ...(hooks && { hooks }),
  }
}

/**
 * Codex finds only what it has learned in its own home, and would tidy up there what another one has written. So it is told
 * what the user's Codex knows, and where to find more.
 */
async function readMemories({ features, memories }: JsonRecord, home: string): Promise<string | undefined> {
  const isOn = isRecord(features) && features.memories === true
  if (!isOn || (isRecord(memories) && memories.use_memories === false)) return undefined
  const folder = path.join(home, 'memories')
  const summary = await fs.readFile(path.join(folder, 'memory_summary.md'), 'utf8').catch(() => '')
  if (!summary.trim()) return undefined
  const about = `What you have learned in earlier work with this user stands below. There is more in ${path.join(folder, 'MEMORY.md')} and the files that it names: look there when a task goes back to something. Only read these files.`
  return `${about}\n\n${summary.slice(0, MAX_SUMMARY)}`
}

async function readSettings(file: string): Promise<JsonRecord> {
  try {
    return parseToml(await fs.readFile(file, 'utf8'))
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return {}
    throw error
  }
}

/**
 * Codex runs a hook only as the user has seen it, and knows it by its file. What a thread is told has a file of its own name;
 * the hooks of other files come with them.
 */
async function withTrust({ state, ...hooks }: JsonRecord, home: string, otherHome: string): Promise<JsonRecord> {
  // In a terminal Codex names its usual home as it is linked, and any other one by its real path.
  const spellings = [home, await fs.realpath(home)]
  const to = await fs.realpath(otherHome)
  const keyHere = (key: string) => {
    const from = spellings.find((folder) => key.startsWith(folder + path.sep))
    if (!from) return key
    const [file = '', ...place] = key.slice(from.length + 1).split(':')
    return [file === SETTINGS_FILE ? TOLD_SETTINGS : path.join(to, file), ...place].join(':')
  }
  const seen = Object.entries(isRecord(state) ? state : {})
  return { ...hooks, state: Object.fromEntries(seen.map(([key, value]) => [keyHere(key), value])) }
}

/** In the file a path begins at the folder of the file. Variables are no settings. */
function withWholePaths(name: string, value: unknown, home: string): unknown {
  if (name === 'shell_environment_policy') return value
  if (typeof value === 'string') {
    const isPath = /(?:^|_)(?:file|path)$/.test(name) && !value.startsWith('~')
    return isPath ? path.resolve(home, value) : value
  }
  if (Array.isArray(value)) return value.map((one) => withWholePaths(name, one, home))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, one]) => [key, withWholePaths(key, one, home)]))
}
