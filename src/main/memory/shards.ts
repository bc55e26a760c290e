/*
 * Defines how a note looks as a file: its name, its head and its body, and what a new one must
 * fulfil. formatShard and parseRawShard are a pair: the length in the head lets a body come back
 * exactly, while a file without it is read as written by hand. The validators and the filename
 * pattern share one rule for slugs, so a name that passes can be parsed again. Each refusal is
 * thrown as a MemoryError with its own code.
 */
import { createHash } from 'node:crypto'
import { MEMORY_TYPES, type MemoryNoteText, type MemoryType } from '@marnu/maker-shared/channels'
import { readFrontMatter, textBelowHead } from '../foundation/frontMatter'
import { MEMORY_LIMITS } from './limits'
import { MemoryError } from './memoryError'

// A note is a Markdown file, "<type>_<slug>.md", which users may write and change by hand.

export const INDEX_FILENAME = 'MEMORY.md'
export const META_FILENAME = 'meta.json'

export interface ShardFrontmatter {
  readonly title: string
  readonly description: string
  readonly type: MemoryType
  readonly updatedAt: string
  readonly bodyLength?: number
}

export interface Shard {
  readonly frontmatter: ShardFrontmatter
  readonly body: string
}

export interface ShardOptions extends MemoryNoteText {
  readonly type: string
  /** The slug. */
  readonly name: string
}

/**
 * "project_two.md" gives the type "project" and the slug "two". The index and the metadata file
 * don't match, so they never count as notes.
 */
const FILENAME = new RegExp(`^(${MEMORY_TYPES.join('|')})_([a-z0-9][a-z0-9_-]*)\\.md$`)
/**
 * Takes off repeated types as well: "user_feedback_style" becomes "style".
 */
const TYPE_PREFIXES = new RegExp(`^(?:(?:${MEMORY_TYPES.join('|')})_)+`)

const parseType = (value: unknown): MemoryType | undefined => MEMORY_TYPES.find((type) => type === value)

export const shardFilename = (type: MemoryType, slug: string): string => `${type}_${slug}.md`

export function parseFilename(filename: string): { readonly type: MemoryType; readonly slug: string } | undefined {
  // Without a match all parts are undefined. The pattern sets no upper length, so that is checked
  // below.
  const [, type, slug] = FILENAME.exec(filename) ?? []
  const known = parseType(type)
  return known && slug && slug.length <= MEMORY_LIMITS.maxSlugLen ? { type: known, slug } : undefined
}

export function assertSafeFilename(filename: string): void {
  // Comes first, so that "../style" is refused as a path and not just as a bad name.
  if (/[\\/]|^\.\.?$/.test(filename)) throw new MemoryError('path-traversal', 'a note is named without a folder')
  if (!parseFilename(filename)) throw new MemoryError('invalid-filename', 'this is not the name of a note')
}

/** Stands for all that a file says. */
export const versionOf = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 16)

export function formatShard({ title, description, body }: MemoryNoteText, type: MemoryType, updatedAt: string): string {
  // The length counts the body alone, without the line break that is added after it.
  const fields = { title, description, type, updatedAt, bodyLength: body.length }
  // A text in JSON is one in YAML, too.
  const head = Object.entries(fields).map(([name, value]) => `${name}: ${JSON.stringify(value)}`)
  // JSON puts quotes and line breaks in escaped form, so a title with "---" in it can't end the
  // head.
  return `---\n${head.join('\n')}\n---\n${body}\n`
}

export function parseRawShard(text: string, filename: string): Shard {
  const { title, description, type, updatedAt, bodyLength } = readFrontMatter(text)
  const known = parseType(type)
  if (typeof title !== 'string' || !title || typeof description !== 'string' || !description || !known) {
    throw new MemoryError('invalid-frontmatter', `${filename} frontmatter 缺字段或 type 非法`)
  }
  const content = textBelowHead(text)
  // A length that is negative, broken or no number counts as none.
  const length = Number.isSafeInteger(bodyLength) && Number(bodyLength) >= 0 ? Number(bodyLength) : undefined
  // Without a time in the head the moment of reading is taken, so such a note counts as new.
  const frontmatter = {
    title,
    description,
    type: known,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : new Date().toISOString(),
    ...(length !== undefined && { bodyLength: length }),
  }
  if (length === undefined) return { frontmatter, body: content.trim() }
  // The body "a" was stored as "a" and a line break: length 1, content 2, so the last character
  // goes. If someone has edited the file and the length no longer fits, the content is kept as it
  // stands.
  const isWhole = content.length === length + 1 && content.endsWith('\n')
  return { frontmatter, body: isWhole ? content.slice(0, -1) : content }
}

/** Answers the type once all fits. */
export function validateOpts({ type, name, title, description, body }: ShardOptions): MemoryType {
  // The first rule that is broken decides the code. The body is only checked for being there, not
  // for its size.
  const { maxTitleLen, maxDescriptionLen } = MEMORY_LIMITS
  const known = parseType(type)
  if (!known) throw new MemoryError('invalid-type', `type 必须是 user/feedback/project/reference, 收到 "${type}"`)
  validateSlug(name)
  if (!title) throw new MemoryError('invalid-frontmatter', 'title 必填')
  if (title.length > maxTitleLen) throw new MemoryError('title-too-long', `title 长度 > ${maxTitleLen}`)
  if (!description) throw new MemoryError('invalid-frontmatter', 'description 必填')
  if (description.length > maxDescriptionLen) {
    throw new MemoryError('description-too-long', `description 长度 > ${maxDescriptionLen}`)
  }
  // The description is shown in a list with one line for each note, which a break would tear
  // apart.
  if (/[\r\n]/.test(description)) {
    throw new MemoryError('description-has-newline', 'description 必须是一行 (无换行)')
  }
  if (!body) throw new MemoryError('invalid-frontmatter', 'body 必填')
  return known
}

function validateSlug(slug: string): void {
  // The same characters as in the filename pattern. If the two differ, notes could be written that
  // parseFilename doesn't accept.
  if (/^[a-z0-9][a-z0-9_-]*$/.test(slug) && slug.length <= MEMORY_LIMITS.maxSlugLen) return
  const rule = `at most ${MEMORY_LIMITS.maxSlugLen} small letters, digits, "-" and "_"`
  throw new MemoryError('invalid-slug', `the name of a note has ${rule}`)
}

/** An agent that names the type twice would not find its note again. */
export function validateNoTypePrefix(type: MemoryType, slug: string): void {
  // The slug "user" would make "user_user.md".
  if (slug === type) {
    const text = `slug 不能等于 type 名 "${type}", 请传纯 slug (如 "${type}-brief")`
    throw new MemoryError('invalid-slug', text)
  }
  // Only the note's own type is refused in front: "feedback_style" is a valid slug for a user
  // note.
  if (!slug.startsWith(`${type}_`)) return
  // Of "user_" nothing is left, so "user-brief" is proposed instead.
  const plain = slug.replace(TYPE_PREFIXES, '') || `${type}-brief`
  const text = `slug "${slug}" 已带 type 前缀 "${type}_", 请传纯 slug (如 "${plain}")`
  throw new MemoryError('invalid-slug', text)
}
