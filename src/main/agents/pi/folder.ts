import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { FolderTrust } from '../shared/folderTrust'

/** What a project can make pi run, in its ".pi" folder. Whoever wrote that may not be the user. */
export class PiFolder {
  readonly #workingDir: string
  readonly #trust: FolderTrust

  constructor(workingDir: string, trust: FolderTrust) {
    this.#workingDir = workingDir
    this.#trust = trust
  }

  /** pi may not start here before the user has answered. */
  mustAsk(): boolean {
    return this.#judge().verdict === 'unknown'
  }

  isTrusted(): boolean {
    return this.#judge().verdict === 'allowed'
  }

  /** True when pi may load what the project brings along. A question that nobody answers is asked again next time. */
  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<boolean> {
    const { verdict, wasAllowedBefore, programs, root } = this.#judge()
    if (verdict !== 'unknown') return verdict === 'allowed'
    const folder = this.#workingDir
    const requestId = randomUUID()
    const answer = await ask({ kind: 'folder_trust', requestId, folder, programs, hasChanged: wasAllowedBefore })
    const isTrusted = 'behavior' in answer && answer.behavior === 'allow'
    if (isTrusted) this.#trust.allow(root, programs)
    else if (!('reason' in answer)) this.#trust.refuse(root, programs)
    return isTrusted
  }

  #judge() {
    const programs = readProjectPrograms(this.#workingDir)
    // Other agents remember their own answers for the same folder.
    const root = path.join(path.resolve(this.#workingDir), PROJECT_FOLDER)
    return { programs, root, ...this.#trust.judge(root, programs) }
  }
}

const PROJECT_FOLDER = '.pi'
const COMMAND_SETTINGS = ['npmCommand', 'shellPath', 'shellCommandPrefix']
const MAX_FILES = 500

/** Extensions, packages and servers that pi would start, and commands that it would use. */
export function readProjectPrograms(workingDir: string): FolderProgram[] {
  const project = path.join(workingDir, PROJECT_FOLDER)
  const settings = readRecord(path.join(project, 'settings.json'))
  const { mcpServers } = readRecord(path.join(project, 'mcp.json'))
  const helper = (name: string, command: string): FolderProgram => ({
    kind: 'helper',
    name,
    command,
    source: `${PROJECT_FOLDER}/settings.json`,
  })
  return [
    ...namesIn(path.join(project, 'extensions')).map((name) =>
      extension(workingDir, path.join(project, 'extensions', name), `${PROJECT_FOLDER}/extensions`),
    ),
    ...listOf(settings.extensions)
      .filter((entry) => typeof entry === 'string')
      .map((entry) => extension(workingDir, path.resolve(project, entry), `${PROJECT_FOLDER}/settings.json`)),
    ...listOf(settings.packages).map((entry) => helper('package', textFor(entry))),
    ...COMMAND_SETTINGS.flatMap((name) => (settings[name] === undefined ? [] : helper(name, textFor(settings[name])))),
    ...Object.entries(isRecord(mcpServers) ? mcpServers : {}).map(
      ([name, server]): FolderProgram => ({
        kind: 'mcp_server',
        name,
        command: commandLine(server),
        source: `${PROJECT_FOLDER}/mcp.json`,
      }),
    ),
  ]
}

/** Named with a mark of its content: a changed extension is another program. */
function extension(workingDir: string, file: string, source: string): FolderProgram {
  const name = path.relative(workingDir, file) || file
  return { kind: 'helper', name: 'extension', command: `${name} #${markOf(file)}`, source }
}

function markOf(file: string): string {
  const hash = createHash('sha256')
  for (const part of filesBelow(file)) {
    try {
      hash.update(path.relative(file, part)).update('\0').update(fs.readFileSync(part)).update('\0')
    } catch {
      // What can't be read can't be run either.
    }
  }
  return hash.digest('hex').slice(0, 12)
}

function filesBelow(file: string): string[] {
  try {
    if (!fs.statSync(file).isDirectory()) return [file]
    const names = fs.readdirSync(file, { recursive: true, encoding: 'utf8' })
    return names
      .filter((name) => !name.split(path.sep).includes('node_modules') && /\.([cm]?[jt]s|json)$/.test(name))
      .sort()
      .slice(0, MAX_FILES)
      .map((name) => path.join(file, name))
  } catch {
    return [] // A pattern, or a name that leads nowhere.
  }
}

function namesIn(folder: string): string[] {
  try {
    return fs.readdirSync(folder).sort()
  } catch {
    return [] // Most projects have none.
  }
}

function readRecord(file: string): JsonRecord {
  try {
    return parseJsonRecord(fs.readFileSync(file, 'utf8').replace(/^\uFEFF/, '')) ?? {}
  } catch {
    return {} // Most projects have none.
  }
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
const textFor = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

function commandLine(server: unknown): string {
  if (!isRecord(server)) return textFor(server)
  const { command, args, url, ...more } = server
  const line = [command, ...listOf(args), url].filter((part) => typeof part === 'string').join(' ')
  if (!line) return textFor(server)
  return Object.keys(more).length ? `${line} ${JSON.stringify(more)}` : line
}
