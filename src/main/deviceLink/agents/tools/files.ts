/*
 * Reads, writes and edits files and remembers by path the time of change it last saw. A read or an
 * own write sets that time; `write` and `edit` compare it with the file first and refuse one that
 * was not read or has changed since. Writing goes through `replaceWhole`, which also serves
 * callers that keep no such record.
 */
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { isFolder, resolveWriteTarget } from '@marnu/host-files/places'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { errorCode } from '../../../foundation/errorCode'
import { MAX_FILE_BYTES, MAX_IMAGE_BYTES, MAX_LINE_CHARS, MAX_LINES, MAX_READ_CHARS, MAX_SEEN_FILES } from './limits'

/** Told to the agent in these words. */
export class ToolFault extends Error {}

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  ...{ '.png': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.gif': 'image/gif', '.webp': 'image/webp' },
}

interface Edit {
  readonly oldText: string
  readonly newText: string
  readonly isForAll: boolean
}

/** The files of a session as an agent reads and changes them. What it has not seen as it is now, it doesn't overwrite. */
export class FileTools {
  readonly #seen = new BoundedMap<string, number>(MAX_SEEN_FILES)

  async read(file: string, { offset = 1, limit = MAX_LINES } = {}) {
    const bytes = await this.#bytesOf(file)
    const mimeType = IMAGE_TYPES[path.extname(file).toLowerCase()]
    if (mimeType) {
      if (bytes.length > MAX_IMAGE_BYTES) {
        throw new ToolFault(`Image is too large to send to the model (${bytes.length} bytes).`)
      }
      return { type: 'image', data: bytes.toString('base64'), mimeType } as const
    }
    if (bytes.subarray(0, 8000).includes(0)) throw new ToolFault('This file is no text. Look at it with a command.')
    return { type: 'text', text: numberLines(bytes.toString('utf8'), Math.max(1, offset), limit) } as const
  }

  async write(file: string, content: string): Promise<string> {
    const isNew = await this.#checkSeen(file)
    await this.#replace(file, content, isNew)
    return isNew ? `File created successfully at: ${file}` : `The file ${file} has been updated successfully.`
  }

  /**
   * An empty `oldText` makes a new file or fills an empty one; in a file that holds text it counts
   * as not found.
   */
  async edit(file: string, { oldText, newText, isForAll }: Edit): Promise<string> {
    if (oldText === newText) throw new ToolFault('old_string and new_string are the same.')
    const isNew = await this.#checkSeen(file)
    if (isNew && oldText) throw new ToolFault(`There is no file ${file}.`)
    const text = isNew ? '' : (await this.#bytesOf(file)).toString('utf8')
    // An agent sees no difference between the ends of lines.
    const isWindows = !text.includes(oldText) && text.includes('\r\n')
    // For example, `a\nb` is sought as `a\r\nb`, and the new text gets the same ends, so its lines
    // end like those around it.
    const [old, next] = [oldText, newText].map((part) => (isWindows ? part.replace(/\r?\n/g, '\r\n') : part)) as [
      string,
      string,
    ]
    // There is one part more than there are matches: `a b a` split by `a` gives 3 parts, so 2
    // matches, which needs `isForAll`. Joining puts the new text in as it is, where `replace`
    // would read signs like `$&` in it.
    const parts = old ? text.split(old) : text ? [] : ['', '']
    if (parts.length < 2) throw new ToolFault('String to replace not found in file.')
    if (parts.length > 2 && !isForAll) {
      throw new ToolFault(
        `Found ${parts.length - 1} matches of the string to replace. Say more around it, or set replace_all.`,
      )
    }
    await this.#replace(file, parts.join(next), isNew)
    return `The file ${file} has been updated successfully.`
  }

  async #bytesOf(file: string): Promise<Buffer> {
    // Taken before reading: a file that is too large isn't loaded, and if it changes during the
    // read, its time is later than the one noted, so the next write is refused.
    const found = await stat(file).catch((error) => {
      throw errorCode(error) === 'ENOENT' ? new ToolFault(`There is no file ${file}.`) : error
    })
    if (found.isDirectory()) throw new ToolFault(`EISDIR: illegal operation on a directory, read '${file}'`)
    if (!found.isFile()) throw new ToolFault(`${file} is no ordinary file.`)
    if (found.size > MAX_FILE_BYTES) {
      throw new ToolFault(
        `File is too large to read through the remote connection (${found.size} bytes, limit ${MAX_FILE_BYTES}).`,
      )
    }
    const bytes = await readFile(file)
    this.#seen.set(file, Math.trunc(found.mtimeMs))
    return bytes
  }

  /** True for a file that isn't there. */
  async #checkSeen(file: string): Promise<boolean> {
    const found = await stat(file).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error
    })
    if (!found) return true
    if (found.isDirectory()) throw new ToolFault(`EISDIR: illegal operation on a directory, write '${file}'`)
    const seenAt = this.#seen.get(file)
    if (seenAt === undefined) throw new ToolFault('File has not been read yet. Read it first before writing to it.')
    // Both times are whole milliseconds; with the fraction left on this side alone, an unchanged
    // file would look changed.
    if (Math.trunc(found.mtimeMs) > seenAt) {
      throw new ToolFault(
        'File has been modified since read, either by the user or by a linter. Read it again before attempting to write it.',
      )
    }
    return false
  }

  async #replace(file: string, content: string, isNew: boolean): Promise<void> {
    await replaceWhole(file, content, isNew)
    // The agent's own change must not count as a foreign one, or its second edit would be refused.
    this.#seen.set(file, Math.trunc((await stat(file)).mtimeMs))
  }
}

/** Writes all of a file or nothing, whatever happens meanwhile. */
export async function replaceWhole(file: string, content: string | Uint8Array, isNew: boolean): Promise<void> {
  const target = await resolveWriteTarget(path.dirname(file), file)
  if (!target) throw new ToolFault(`Nobody can tell where ${file} leads.`)
  let folder = path.dirname(target)
  // Goes up to the nearest folder that exists, to have one to open as the root. With just `/w`
  // there, `/w/a/b/c.txt` becomes root `/w` and path `a/b/c.txt`. At the top of the disk `dirname`
  // gives the folder itself, which ends the loop.
  while (!(await isFolder(folder)) && path.dirname(folder) !== folder) folder = path.dirname(folder)
  const root = await openWorkspaceRoot(folder)
  const relativePath = path.relative(root.rootReal, target).replaceAll(path.sep, '/')
  // A new file gets the usual rights of the process: with a umask of 022 that is 644. For a file
  // that was there no mode is passed.
  await writeFileInRoot(root, {
    ...{ relativePath, data: content, overwrite: true },
    ...(isNew && { mode: 0o666 & ~process.umask() }),
  })
}

function numberLines(text: string, first: number, limit: number): string {
  if (!text) return '<system-reminder>The file is empty.</system-reminder>'
  const lines = text.replace(/\r?\n$/, '').split('\n')
  const shown: string[] = []
  let chars = 0
  for (const line of lines.slice(first - 1, first - 1 + limit)) {
    const whole = line.length > MAX_LINE_CHARS ? `${line.slice(0, MAX_LINE_CHARS)}… [cut]` : line
    chars += whole.length
    if (chars > MAX_READ_CHARS) break
    shown.push(`${first + shown.length}\t${whole}`)
  }
  const next = first + shown.length
  if (next <= lines.length) shown.push(`[${lines.length} lines in all; go on with offset ${next}]`)
  return shown.join('\n')
}
