/*
 * Turns the JSON content of a Feishu message into plain text and a list of files. `readContent`
 * picks the reader by message type: files first, then text, posts and cards, and what none of them
 * can read is returned under its type as `unknown`. Posts and cards are broken down into pieces
 * that share `pieceText`. `asText` then puts a result into a single line of words and labels.
 */
import { isRecord, type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { fileLabelOf } from '../files'

export interface FeishuMessage {
  readonly message_id: string
  readonly root_id?: string
  readonly parent_id?: string
  readonly thread_id?: string
  readonly create_time?: string
  readonly chat_id: string
  readonly chat_type: string
  readonly message_type: string
  /** JSON. */
  readonly content: string
  readonly mentions?: readonly Mention[]
}

interface Mention {
  /** By which it stands in the text. */
  readonly key: string
  readonly name: string
  readonly id?: { readonly open_id?: string }
}

export interface FeishuFile {
  readonly key: string
  readonly type: 'image' | 'file'
  readonly name: string
}

export interface FeishuContent {
  readonly text: string
  readonly files: readonly FeishuFile[]
  /** What no agent gets: the platform's name for it. */
  readonly unknown?: string
}

/** Whether a message in a group is meant for the bot. */
export const isCalled = ({ mentions = [] }: Pick<FeishuMessage, 'mentions'>, botId: string | undefined): boolean =>
  botId !== undefined && mentions.some(({ id }) => id?.open_id === botId)

/** What a person has sent. To the bot nobody needs to say its own name. */
export function readContent(
  { message_type, content, mentions = [] }: Pick<FeishuMessage, 'message_type' | 'content' | 'mentions'>,
  botId?: string,
): FeishuContent {
  const about = recordOf(parseJsonRecord(content))
  // Files come first: a message that is itself a picture or file returns here, without text.
  const files = filesOf(message_type, about)
  if (files.length) return { text: '', files }
  const names = new Map(mentions.map(({ key, name, id }) => [key, botId && id?.open_id === botId ? '' : `@${name}`]))
  if (message_type === 'text') return { text: named(textOf(about.text) ?? '', names), files }
  if (message_type === 'post') return readPost(about, names)
  const card = message_type === 'interactive' && readCard(about)
  // A card without any readable words falls through and is reported as unknown.
  if (card) return { text: card, files }
  return { text: '', files, unknown: message_type }
}

/** Mentions stand in the text as "@_user_1". */
const named = (text: string, names: ReadonlyMap<string, string>) =>
  text.replace(/@_\w{1,40}/g, (key) => names.get(key) ?? key).trim()

/** All of a message in words. */
export function asText({ text, files, unknown }: FeishuContent): string {
  // A message that couldn't be read still leaves a trace, its type in brackets.
  const labels = files.map(({ type, name }) => fileLabelOf({ name, isPicture: type === 'image' }))
  return [text, ...labels, unknown && `[${unknown}]`].filter(Boolean).join(' ')
}

/**
 * Serves whole messages and single pieces of a post, hence both "image" and "img". An image key
 * counts only with these types. A file without a name gets one if it is audio or media; otherwise
 * the list is empty and `readContent` goes on.
 */
function filesOf(type: string, about: JsonRecord): readonly FeishuFile[] {
  const [image, file] = [textOf(about.image_key), textOf(about.file_key)]
  if ((type === 'image' || type === 'img') && image) return [{ key: image, type: 'image', name: 'picture' }]
  if (!file) return []
  const name = textOf(about.file_name) ?? { audio: 'voice.opus', media: 'video.mp4' }[type]
  return name ? [{ key: file, type: 'file', name }] : []
}

/** Text with pictures in it: lines of pieces. */
function readPost({ title, content }: JsonRecord, names: ReadonlyMap<string, string>): FeishuContent {
  // A line that isn't an array becomes an empty one, so the others keep their places.
  const lines = (Array.isArray(content) ? content : []).map((line) =>
    Array.isArray(line) ? line.filter(isRecord) : [],
  )
  // Mentions are looked up by `user_id`. It has to be `??`: the bot's own name is an empty string
  // there, and `||` would bring it back through `pieceText`.
  const pieceOf = (piece: JsonRecord) => names.get(String(piece.user_id)) ?? pieceText(piece)
  const text = lines.map((line) => line.map(pieceOf).join(''))
  return {
    text: [textOf(title), ...text]
      .filter((line) => line !== undefined)
      .join('\n')
      .trim(),
    files: lines.flat().flatMap((piece) => filesOf(String(piece.tag), piece)),
  }
}

/** A card as the platform tells of it afterwards: its elements, or lines of pieces in place of them. */
function readCard({ title, elements, body }: JsonRecord): string {
  // Elements stand at the top or inside `body`. One that is itself an array is a line of pieces.
  const parts = elements ?? recordOf(body).elements
  const lines = (Array.isArray(parts) ? parts : []).map((part: unknown) =>
    Array.isArray(part) ? part.filter(isRecord).map(pieceText).join('') : elementText(recordOf(part)),
  )
  // Unlike in a post, empty lines are dropped here, so elements without words leave no gaps.
  return [textOf(title), ...lines].filter(Boolean).join('\n').trim()
}

function elementText({ tag, text, content }: JsonRecord): string {
  // Pictures in a card are only named, since `readContent` returns no files for it.
  if (tag === 'img') return '[picture]'
  // A `div` keeps its words one level deeper, in `text.content`; other elements have them in
  // `content`.
  return textOf(tag === 'div' ? recordOf(text).content : content)?.trim() ?? ''
}

function pieceText({ tag, text, href, user_name, language, emoji_type }: JsonRecord): string {
  const words = typeof text === 'string' ? text : ''
  // A link whose words are missing or repeat its address is shown as the address alone.
  if (tag === 'a') return words && words !== href ? `[${words}](${href})` : String(href)
  if (tag === 'at') return `@${textOf(user_name) ?? ''}`
  if (tag === 'emotion') return `[${emoji_type}]`
  // The line breaks around it put the fences on lines of their own, even in the middle of a line
  // of pieces.
  if (tag === 'code_block') return `\n\`\`\`${textOf(language)?.toLowerCase() ?? ''}\n${words}\n\`\`\`\n`
  return tag === 'hr' ? '---' : words
}
