/*
 * Starts further programs on behalf of a running one and relays between the two. `spawn` checks
 * the wish, takes a slot and starts the process; from then on its output and exit go to the parent
 * as messages, while `receive` carries input and kill orders the other way. Both directions name
 * the child by an id such as `c1`, counted upwards and not reused for the same parent.
 */
import { MAX_ARGUMENT_CHARS, MAX_CHILD_ARGUMENTS, MAX_CHILDREN, MAX_STDIN_CHUNK_CHARS } from './limits'
import type { ChildStream, FromProgram, ProgramWish, WishAnswer } from './messages'
import type { ReadPatiently } from './patience'
import { type ProgramProcess, startProcess } from './process'

interface ChildOptions {
  readonly parent: ProgramProcess
  readonly preparation: string
  readonly folder: string
  readonly readPatiently: ReadPatiently
  readonly findFile: (entry: string) => Promise<string | undefined>
  readonly onMessage: (child: ProgramProcess, entry: string, message: FromProgram) => void
}

type SpawnWish = Extract<ProgramWish, { readonly type: 'spawn-child' }>

/** Other programs of the package that a program has started. The host runs them, and passes on what is said. */
export function createChildPrograms(options: ChildOptions) {
  const { parent, preparation, folder, readPatiently, findFile, onMessage } = options
  const running = new Map<string, ProgramProcess>()
  let lastId = 0
  /** Also those that are about to start. */
  let count = 0

  // Base64 keeps the bytes whole, even where a chunk ends in the middle of a character.
  const passOn = (childId: string, stream: ChildStream) => (bytes: Buffer) =>
    parent.send({ type: 'child-output', childId, stream, b64: bytes.toString('base64') })

  function start(file: string, entry: string, args: readonly string[]): string {
    const childId = `c${++lastId}`
    const child = startProcess({ preparation, file, args, folder, readPatiently, isChild: true })
    running.set(childId, child)
    child.listen((message) => onMessage(child, entry, message))
    readPatiently(child.stdout, passOn(childId, 'stdout'))
    readPatiently(child.stderr, passOn(childId, 'stderr'))
    // Once the id has left the map, `receive` drops whatever the parent still sends for it.
    child.ended.then(({ code, signal }) => {
      running.delete(childId)
      count--
      void parent.send({ type: 'child-exit', childId, code, signal })
    })
    return childId
  }

  return {
    count: () => count,
    async spawn({ entry, args = [] }: SpawnWish): Promise<WishAnswer> {
      const refuse = (code: string, message: string): WishAnswer => ({ ok: false, code, message })
      if (!areArguments(args)) return refuse('INVALID_REQUEST', 'The arguments must be a few short texts.')
      if (count >= MAX_CHILDREN) return refuse('RATE_LIMITED', `No more than ${MAX_CHILDREN} programs at a time.`)
      // Taken before the wait for the file: otherwise two wishes at once could both see the last
      // free slot. It is given back when the file is missing, the start throws or the child ends.
      count++
      try {
        const file = await findFile(entry)
        if (file) return { ok: true, value: start(file, entry, args) }
      } catch (error) {
        count--
        throw error
      }
      count--
      return refuse('NOT_FOUND', 'The package has no such program.')
    },
    receive(message: FromProgram): void {
      // An unknown id is no error: the parent may write before it has heard of the exit.
      const child = 'childId' in message ? running.get(message.childId) : undefined
      if (!child) return
      if (message.type === 'child-kill') child.kill()
      else if (message.type === 'child-stdin-end') void child.send({ type: 'stdin-end' })
      else if (message.type === 'child-stdin') {
        // A hole in what it reads could mean anything.
        if (message.b64.length > MAX_STDIN_CHUNK_CHARS) child.kill()
        else {
          // The parent hears of it only once `send` has resolved, which lets it hold back its next
          // chunk until then.
          const taken = child.send({ type: 'stdin-b64', chunk: message.b64 })
          void taken.then(() => parent.send({ type: 'child-stdin-taken', childId: message.childId }))
        }
      }
    },
    killAll(): void {
      for (const child of running.values()) child.kill()
    },
  }
}

/**
 * The wish comes from the program, so its declared type proves nothing at run time. A process
 * argument can't contain a NUL character.
 */
const areArguments = (args: unknown): args is readonly string[] =>
  Array.isArray(args) &&
  args.length <= MAX_CHILD_ARGUMENTS &&
  args.every((arg) => typeof arg === 'string' && arg.length <= MAX_ARGUMENT_CHARS && !arg.includes('\0'))
