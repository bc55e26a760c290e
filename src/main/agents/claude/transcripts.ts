import { appendFile, open, readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'

/** What the app calls itself where it starts Claude Code. Each message of a record names who led the conversation then. */
export const OWN_ENTRYPOINT = 'marnu'

const ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i
/** Claude Code shortens what its tools answer to less than this. */
const LOOKED_AT_BYTES = 256 * 1024
/** Where Claude Code keeps more of a conversation: the files that it changed, and the state of its shell and its tasks. */
const FOLDERS_BESIDE = ['file-history', 'session-env', 'tasks']

/** The record of a conversation, if it was last led by somebody else than this app. */
export async function findContinuedTranscript(configDir: string, sdkSessionId: string): Promise<string | undefined> {
  for (const file of await possibleTranscripts(configDir, sdkSessionId)) {
    const speakers = await readSpeakers(file, 'end')
    if (speakers) return speakers.length && speakers.at(-1) !== OWN_ENTRYPOINT ? file : undefined
  }
  return undefined
}

/** A folder for each project, in one of which it lies. */
export async function possibleTranscripts(configDir: string, sdkSessionId: string): Promise<readonly string[]> {
  if (!ID.test(sdkSessionId)) return []
  const root = path.join(configDir, 'projects')
  // Claude Code may never have run here.
  const projects = await readdir(root).catch(() => [])
  return projects.map((project) => path.join(root, project, `${sdkSessionId}.jsonl`))
}

/** Who led the conversation at its beginning or end, in order. Nothing for a file that isn't there. */
async function readSpeakers(file: string, part: 'beginning' | 'end'): Promise<readonly string[] | undefined> {
  const record = await open(file).catch(() => undefined)
  if (!record) return undefined
  try {
    const { size } = await record.stat()
    const length = Math.min(size, LOOKED_AT_BYTES)
    const { buffer } = await record.read(Buffer.alloc(length), 0, length, part === 'end' ? size - length : 0)
    // In what somebody says, the quotes would have backslashes. A line may be cut off.
    return [...buffer.toString('utf8').matchAll(/"entrypoint":"([^"\\]*)"/g)].map(([, name = '']) => name)
  } finally {
    await record.close()
  }
}

/**
 * The records that the app has made, by their sessions: a session that went back, or had another agent for a while, has
 * several. What the user began in the terminal is not among them.
 */
export class OwnTranscripts {
  readonly #file: string
  readonly #configDir: () => Promise<string>

  constructor(file: string, configDir: () => Promise<string>) {
    this.#file = file
    this.#configDir = configDir
  }

  /** `sessionId`: missing for a copy that has no session yet. */
  async note(sdkSessionId: string, sessionId = ''): Promise<void> {
    await appendFile(this.#file, `${sdkSessionId} ${sessionId}\n`, { mode: 0o600 })
  }

  async #read(): Promise<readonly (readonly [sdkSessionId: string, sessionId: string])[]> {
    // There is none before the first conversation.
    const text = await readFile(this.#file, 'utf8').catch(() => '')
    return text.split('\n').map((line) => {
      const [sdkSessionId = '', sessionId = ''] = line.split(' ')
      return [sdkSessionId, sessionId] as const
    })
  }

  /** Removes what was made for a session, but for what another one still goes on with. */
  async remove(sessionId: string, current: string | null, isUsed: (sdkSessionId: string) => boolean): Promise<void> {
    const known = await this.#read()
    const configDir = await this.#configDir()
    const ids = new Set(known.filter(([, owner]) => owner === sessionId).map(([id]) => id))
    if (current && (known.some(([id]) => id === current) || (await beganHere(configDir, current)))) ids.add(current)
    for (const id of ids) if (!isUsed(id)) await removeTranscript(configDir, id)
  }
}

/** Earlier versions have noted nothing. */
async function beganHere(configDir: string, sdkSessionId: string): Promise<boolean> {
  const files = await possibleTranscripts(configDir, sdkSessionId)
  const speakers = await Promise.all(files.map((file) => readSpeakers(file, 'beginning')))
  return speakers.some((names) => names?.[0] === OWN_ENTRYPOINT)
}

async function removeTranscript(configDir: string, sdkSessionId: string): Promise<void> {
  const files = await possibleTranscripts(configDir, sdkSessionId)
  // Beside the record, a folder of its name holds its subagents and long answers of tools.
  const kept = files.flatMap((file) => [file, file.slice(0, -'.jsonl'.length)])
  const beside = ID.test(sdkSessionId) ? FOLDERS_BESIDE.map((folder) => path.join(configDir, folder, sdkSessionId)) : []
  for (const place of [...kept, ...beside]) await rm(place, { recursive: true, force: true })
}
