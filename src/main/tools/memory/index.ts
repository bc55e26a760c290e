/*
 * Gives agents tools to list, read, search, write, delete, merge and review the notes of a
 * project. Each handler runs inside withStore, which finds the store for the caller and turns the
 * result or the error into a payload. Handlers that change notes also report the change through
 * told, after the store has done its work, so a failed change is not reported. The finished
 * registry goes to createListedServer together with the means to read the caller's rights.
 */
import { MEMORY_SERVER, MEMORY_TYPES, type MemoryChange } from '@marnu/maker-shared/channels'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { AgentMemory, FileChange, Written } from '../../memory/types'
import {
  createListedServer,
  dataFailure,
  dataPayload,
  type ReadTurnRights,
  type ToolCaller,
  ToolRegistry,
  type ToolResult,
  type ToolServer,
} from '../framework'

export interface MemoryToolsOptions {
  /**
   * Asked for anew at each tool call, so the tools can be registered before the memory is ready.
   */
  readonly memory: () => Promise<AgentMemory>
  readonly captureOwner: CaptureOwner
  readonly rightsOf: ReadTurnRights
}

const filename = z.string().min(1).describe('As memory_list names it, such as "user_preferences.md".')
const type = z.enum(MEMORY_TYPES)
/**
 * Shared by memory_write and memory_consolidate, so a merged note has to meet the same demands as
 * a new one.
 */
const note = {
  type: type.describe(
    'user: who they are and what they like. feedback: what they have corrected or approved, and why. project: decisions, reasons, dates. reference: where to find something.',
  ),
  name: z.string().min(1).describe('A short name in small letters, without the type.'),
  title: z.string().min(1),
  description: z.string().min(1).describe('One line, by which to tell whether the note matters.'),
  body: z.string().min(1).describe('Markdown. One fact, in a few sentences. No secrets.'),
}

/** The tools by which agents read and keep the notes that they share. */
export function createMarnuMemoryMcpServer({ memory, captureOwner, rightsOf }: MemoryToolsOptions): ToolServer {
  const registry = new ToolRegistry(['read', 'search', 'write', 'maintain'])

  // Getting the memory and the scope happens inside the try as well, so a memory that isn't ready
  // gives the agent a coded answer, just like an error from work itself.
  async function withStore(
    caller: ToolCaller,
    work: (scope: {
      readonly store: ReturnType<AgentMemory['manager']['getStore']>
      readonly scopeKey: string
      readonly manager: AgentMemory['manager']
      readonly told: (
        change: Pick<MemoryChange, 'kind' | 'title' | 'filename'>,
        files: readonly FileChange[],
      ) => Promise<void>
    }) => Promise<unknown>,
  ): Promise<ToolResult> {
    try {
      const { manager, scopeKeyOf, noteChange } = await memory()
      const scopeKey = await scopeKeyOf(caller)
      const store = manager.getStore(scopeKey)
      const data = await work({
        ...{ store, scopeKey, manager },
        // Adds the session and the scope, which leaves a handler to name only the kind, title and
        // filename.
        told: (change, files) => noteChange(caller.sessionId, { ...change, scopeKey }, files),
      })
      return dataPayload(data)
    } catch (error) {
      return dataFailure(classifyMemoryError(error), errorText(error))
    }
  }

  registry.register({
    name: 'memory_list',
    category: 'read',
    description: 'Lists the notes on this project, without what they say.',
    inputShape: {},
    // bodyLength is taken out and the other frontmatter fields are laid flat beside filename and
    // sizeBytes.
    handler: (_, caller) =>
      withStore(caller, async ({ store }) =>
        (await store.list()).map(({ filename, frontmatter: { bodyLength: _, ...fields }, sizeBytes }) => {
          return { filename, ...fields, sizeBytes }
        }),
      ),
  })
  registry.register({
    name: 'memory_read',
    category: 'read',
    description: 'Answers a whole note, with the version that memory_write wants to know.',
    inputShape: { filename },
    handler: (args, caller) => withStore(caller, ({ store }) => store.read(args.filename)),
  })
  registry.register({
    name: 'memory_search',
    category: 'search',
    description: 'Finds notes in which these very words stand.',
    inputShape: {
      query: z.string().min(1),
      type: type.optional(),
      limit: z.number().int().min(1).max(50).optional(),
    },
    handler: ({ query, ...options }, caller) =>
      withStore(caller, async ({ store }) => {
        // The options hold type and limit as the agent gave them; what was left out is left to the
        // store.
        const hits = await store.search(query, options)
        return { hits, count: hits.length }
      }),
  })
  registry.register({
    name: 'memory_write',
    category: 'write',
    description: 'Makes a note for all agents that work on this project. The user sees it and can take it back.',
    inputShape: {
      ...note,
      version: z.string().optional().describe('Changes the note of that name: as memory_read has answered it.'),
    },
    handler: ({ version, ...text }, caller) =>
      withStore(caller, async ({ store, told }) => {
        // Cleaned before it is stored, and the report uses the clean title too, so what was
        // blacked out doesn't turn up there either.
        const clean = withoutSecrets(text)
        const written = await store.write(clean, version)
        // The version alone decides how the change is told: without one the note counts as added,
        // with one as changed.
        const kind = version === undefined ? 'added' : 'changed'
        await told({ kind, title: clean.title, filename: written.filename }, written.changes)
        return answerOf(written)
      }),
  })
  registry.register({
    name: 'memory_delete',
    category: 'write',
    description: 'Deletes a note that is wrong or of no use any more.',
    inputShape: { filename },
    handler: (args, caller) =>
      withStore(caller, async ({ store, told }) => {
        // The title has to be read first, as it is gone with the file, and the report needs it. If
        // the note can't be read, this throws and nothing is deleted.
        const { title } = (await store.read(args.filename)).frontmatter
        const change = await store.deleteFile(args.filename)
        await told({ kind: 'removed', title, filename: args.filename }, [change])
        return { deleted: args.filename }
      }),
  })
  registry.register({
    name: 'memory_consolidate',
    category: 'maintain',
    description: 'Makes one note of several on the same thing, and deletes those.',
    inputShape: { filenames: z.array(z.string().min(1)).min(2), ...note },
    handler: ({ filenames, ...text }, caller) =>
      withStore(caller, async ({ store, told }) => {
        const clean = withoutSecrets(text)
        // The schema asks for at least two filenames. The store answers with the changes to all
        // files concerned, and these are told as a single merge.
        const written = await store.consolidate(filenames, clean)
        await told({ kind: 'merged', title: clean.title, filename: written.filename }, written.changes)
        return answerOf(written)
      }),
  })
  registry.register({
    name: 'memory_review',
    category: 'maintain',
    description:
      'A small model looks through all notes and says in at most 200 characters what to merge or delete, or what contradicts. Nothing is done by that: decide yourself whether to call memory_delete or memory_consolidate.',
    inputShape: {},
    // The review goes through the manager by scope key, not through the store, and tells no
    // change.
    handler: (_, caller) => withStore(caller, ({ manager, scopeKey }) => manager.runReview(scopeKey)),
  })

  const server = createListedServer({
    name: MEMORY_SERVER,
    about: 'The notes that all agents of Marnu share on this project. Lists the tools to read, write and tidy them.',
    registry,
    captureOwner,
    rightsOf,
  })
  // A folder on a host has notes of its own, and its agents are told of them, too.
  return { ...server, worksForHosts: true }
}

/**
 * The file changes are meant for told; the agent gets the rest of what the store answered.
 */
const answerOf = ({ changes: _, ...written }: Written) => written

/**
 * The spread keeps fields such as type as they are; only the three texts are replaced, in a copy.
 */
const withoutSecrets = <Text extends Readonly<Record<'title' | 'description' | 'body', string>>>(text: Text): Text => ({
  ...text,
  title: redactSensitiveText(text.title),
  description: redactSensitiveText(text.description),
  body: redactSensitiveText(text.body),
})

/**
 * From the kind in a memory error to the code an agent sees. The ten kinds at the end all mean
 * that the input was at fault, and share INVALID_PARAMS.
 */
const CODES: Readonly<Record<string, string>> = {
  'not-found': 'NOT_FOUND',
  'already-exists': 'ALREADY_EXISTS',
  'version-conflict': 'VERSION_CONFLICT',
  'io-error': 'INTERNAL',
  'not-ready': 'MAKER_MEMORY_NOT_READY',
  ...Object.fromEntries(
    [
      ...['invalid-type', 'invalid-slug', 'invalid-frontmatter', 'invalid-filename', 'description-too-long'],
      ...['title-too-long', 'description-has-newline', 'shard-too-large', 'path-traversal', 'too-many-shards'],
    ].map((kind) => [kind, 'INVALID_PARAMS']),
  ),
}

/**
 * Reads the kind from the start of the message: "memory:not-found x.md" gives not-found and so
 * NOT_FOUND. The kind must be followed by white space. Without a known kind, the wording decides
 * between a memory that isn't ready and INTERNAL.
 */
export function classifyMemoryError(error: unknown): string {
  const message = errorText(error)
  const [, kind = ''] = /^memory:([a-z-]+)\s/.exec(message) ?? []
  // hasOwn keeps a kind such as "constructor" from finding what objects inherit.
  const code = Object.hasOwn(CODES, kind) ? CODES[kind] : undefined
  if (code) return code
  // Sought anywhere in the message and in any case, so "Memory disabled" counts too.
  const isNotThere = /manager not (?:available|ready|injected)|memory disabled/i.test(message)
  return isNotThere ? 'MAKER_MEMORY_NOT_READY' : 'INTERNAL'
}
