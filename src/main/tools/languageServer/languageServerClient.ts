/*
 * Runs a language server as a child process and keeps its view of one folder in step with the
 * disk. Only `catchUp` waits for the start, so it has to come before files are opened and
 * questions asked. `ensureFileOpen` then hands over the text of a file and gives the address that
 * the questions need. A failed start, an exit and `dispose` all lead to the same end, after which
 * the client can't be used again.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import * as z from 'zod'
import { ChangedFiles } from './changedFiles'
import { LspConnection } from './languageServerConnection'
import {
  type DocumentSymbol,
  documentSymbolSchema,
  type Hover,
  hoverSchema,
  type Location,
  locationSchema,
  type WorkspaceSymbol,
  workspaceSymbolSchema,
} from './types'

const START_LIMIT_MS = 30_000
const MAX_TEXT_BYTES = 10 * 1024 * 1024
const MAX_CHANGES = 1000
/**
 * Changes below `node_modules` are not reported, so a lock file is the sign that installed
 * packages may be different.
 */
const LOCK_FILES = ['package-lock.json', 'yarn.lock', 'pnpm-lock.yaml', 'bun.lock', 'bun.lockb']
/**
 * From the watcher's words to the numbers that the protocol has for them.
 */
const CHANGE_TYPES = { create: 1, update: 2, delete: 3 } as const

export interface Place {
  readonly uri: string
  /** Counted from zero. */
  readonly line: number
  readonly character: number
}

interface OpenFile {
  readonly text: string
  readonly version: number
}

/** One language server, which looks at one folder. */
export class LanguageClient {
  readonly #child: ChildProcess
  readonly #connection: LspConnection
  readonly #changes: ChangedFiles
  readonly #ready: Promise<unknown>
  /**
   * What the server was last told of each open file, by address. It has to match the server's own
   * view, or versions and changes go wrong.
   */
  readonly #open = new Map<string, OpenFile>()

  constructor(program: string, folder: string) {
    this.#changes = new ChangedFiles(folder)
    // Not from within the folder: some systems couldn't remove that then.
    const options = { cwd: path.dirname(program), windowsHide: true }
    const child = spawn(program, ['--lsp', '--stdio'], { ...options, stdio: ['pipe', 'pipe', 'ignore'] })
    this.#child = child
    this.#connection = new LspConnection(child.stdout, child.stdin)
    child.once('error', (error) => this.#end(error))
    child.once('exit', () => this.#end(new Error('the language server has ended')))
    this.#ready = this.#begin(pathToFileURL(folder).href)
    // Whoever awaits `#ready` still gets the failure; this handler also stops the process and
    // keeps the rejection from going unhandled.
    this.#ready.catch((error) => this.#end(error))
  }

  get hasEnded(): boolean {
    return this.#connection.hasEnded
  }

  /** Tells the server what has changed. False: so much that another server should begin anew. */
  async catchUp(): Promise<boolean> {
    await this.#ready
    // Each change is handed out once. After a false answer this server won't hear of these, so it
    // must not be asked further.
    const changes = await this.#changes.take()
    const isAnew = changes.some((change) => LOCK_FILES.includes(path.basename(change.path)))
    if (isAnew || changes.length > MAX_CHANGES) return false
    const told = changes.map((change) => ({ uri: pathToFileURL(change.path).href, type: CHANGE_TYPES[change.type] }))
    // While a file is open, the server trusts the text it was sent over the disk. Closing it first
    // lets the server read the new state, and a deleted file doesn't stay open.
    for (const { uri } of told) this.#close(uri)
    if (told.length) this.#connection.notify('workspace/didChangeWatchedFiles', { changes: told })
    return true
  }

  /** Answers its address. */
  async ensureFileOpen(file: string): Promise<string> {
    const bytes = await readBoundedFileFollowLinks(file, MAX_TEXT_BYTES)
    if (!bytes) throw new Error(`${file} is no file, or too large to be looked at.`)
    const text = bytes.toString('utf8')
    const uri = pathToFileURL(file).href
    const open = this.#open.get(uri)
    // Unchanged text costs no message, and the server can keep what it has worked out.
    if (open?.text === text) return uri
    // A file that is new or was closed starts at 1; one that is open at version 1 with other text
    // goes to 2.
    const version = (open?.version ?? 0) + 1
    this.#open.set(uri, { text, version })
    if (open) {
      // A change without a range replaces the whole text.
      this.#connection.notify('textDocument/didChange', { textDocument: { uri, version }, contentChanges: [{ text }] })
    } else {
      const languageId = languageOf(file)
      this.#connection.notify('textDocument/didOpen', { textDocument: { uri, languageId, version, text } })
    }
    return uri
  }

  /** Without one the server knows no project. */
  get hasOpenFile(): boolean {
    return this.#open.size > 0
  }

  async hover(place: Place, signal: AbortSignal): Promise<Hover | null> {
    return hoverSchema.parse(await this.#connection.request('textDocument/hover', at(place), signal))
  }

  async documentSymbols(uri: string, signal: AbortSignal): Promise<readonly DocumentSymbol[]> {
    const params = { textDocument: { uri } }
    return listOf(documentSymbolSchema, await this.#connection.request('textDocument/documentSymbol', params, signal))
  }

  async workspaceSymbols(query: string, signal: AbortSignal): Promise<readonly WorkspaceSymbol[]> {
    return listOf(workspaceSymbolSchema, await this.#connection.request('workspace/symbol', { query }, signal))
  }

  async definitions(place: Place, signal: AbortSignal): Promise<readonly Location[]> {
    const found = await this.#connection.request('textDocument/definition', at(place), signal)
    // The server may answer one location, a list or null. One is wrapped in a list, and null
    // passes through to become an empty one.
    return listOf(locationSchema, Array.isArray(found) ? found : found && [found])
  }

  async references(place: Place, signal: AbortSignal): Promise<readonly Location[]> {
    // The declaration counts too, so a symbol that nobody uses still gives one place.
    const params = { ...at(place), context: { includeDeclaration: true } }
    return listOf(locationSchema, await this.#connection.request('textDocument/references', params, signal))
  }

  /**
   * Ending comes first, so that open requests fail at once; then the snapshots of the folder are
   * removed.
   */
  dispose(): Promise<void> {
    this.#end(new Error('the language server was closed'))
    return this.#changes.dispose()
  }

  async #begin(rootUri: string): Promise<void> {
    const textDocument = {
      hover: { contentFormat: ['markdown', 'plaintext'] },
      documentSymbol: { hierarchicalDocumentSymbolSupport: true },
    }
    const params = {
      // It ends when this process is gone.
      processId: process.pid,
      rootUri,
      workspaceFolders: [{ uri: rootUri, name: 'workspace' }],
      capabilities: { textDocument },
      // Otherwise it would fetch packages.
      initializationOptions: { userPreferences: { disableAutomaticTypeAcquisition: true } },
    }
    await this.#connection.request('initialize', params, AbortSignal.timeout(START_LIMIT_MS))
    // The protocol wants this only after the answer to `initialize`, and before other requests.
    this.#connection.notify('initialized', {})
  }

  #close(uri: string): void {
    if (this.#open.delete(uri)) this.#connection.notify('textDocument/didClose', { textDocument: { uri } })
  }

  /**
   * Can run more than once, as the kill here brings on the `exit` event. The connection keeps the
   * first reason.
   */
  #end(reason: Error): void {
    this.#connection.end(reason)
    this.#child.kill('SIGKILL')
  }
}

const at = ({ uri, line, character }: Place) => ({ textDocument: { uri }, position: { line, character } })

/**
 * Null means nothing found. One entry that doesn't fit the schema fails the whole list.
 */
const listOf = <T>(schema: z.ZodType<T>, found: unknown): readonly T[] => z.array(schema).parse(found ?? [])

/**
 * `.mts`, `.cts` and `.d.ts` count as TypeScript; an ending that isn't known here falls back to
 * JavaScript.
 */
function languageOf(file: string): string {
  if (/\.[cm]?ts$/i.test(file)) return 'typescript'
  if (/\.tsx$/i.test(file)) return 'typescriptreact'
  if (/\.jsx$/i.test(file)) return 'javascriptreact'
  return /\.json$/i.test(file) ? 'json' : 'javascript'
}
