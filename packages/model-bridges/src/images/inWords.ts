/*
 * Turns the images of a request into text, for models that can't see. findImages gathers the
 * addresses and the user's last question, from which a caller can have descriptions made;
 * withImagesInWords then builds a request with a text where each collected image was. Both rely on
 * the collectors for where images can be, and replaceParts does the exchange by object identity,
 * so it must get the same body that the parts were collected from.
 */
import { mapObjects, withList } from '../shared/copyOnWrite'
import { objectsOf, textOr } from '../shared/json'
import type { JsonObject } from '../types'
import { collectAnthropicImages, collectChatImages, collectResponsesImages, lastResponsesUserText } from './findImages'

export const IMAGE_OMITTED =
  '[Image omitted: this model cannot see images. Do not guess what it shows; say that it could not be delivered.]'

/** The images of a Messages or a Responses request, each once, and what the user asked last. */
export function findImages(body: JsonObject): { readonly images: readonly string[]; readonly question: string } {
  const refs = [...collectAnthropicImages(body.messages), ...collectResponsesImages(body.input)]
  // References without an address add nothing, and the set keeps the order of first appearance.
  const images = new Set(refs.flatMap(({ imageUrl }) => imageUrl ?? []))
  return { images: [...images], question: lastResponsesUserText(body.input) || lastMessagesUserText(body.messages) }
}

/**
 * Passes over user messages without text, such as those that just bring back tool results, and so
 * reaches the last one where something was written.
 */
function lastMessagesUserText(messages: unknown): string {
  const asked = objectsOf(messages).findLast(
    ({ role, content }) => role === 'user' && (typeof content === 'string' || objectsOf(content).some(isText)),
  )
  if (typeof asked?.content === 'string') return asked.content
  const texts = objectsOf(asked?.content).filter(isText)
  return texts.map(({ text }) => textOr(text, '')).join('\n')
}

const isText = (block: JsonObject) => block.type === 'text'

/** Puts a text in the place of every image. Nothing when there is none. */
export function withImagesInWords(
  body: JsonObject,
  describe: (image: string | undefined) => string = () => IMAGE_OMITTED,
): JsonObject | undefined {
  // Keyed by the part objects themselves: two images with equal contents remain separate entries.
  const words = new Map<unknown, JsonObject>()
  const inMessages = [...collectAnthropicImages(body.messages), ...collectChatImages(body.messages)]
  for (const { container, index, imageUrl } of inMessages) {
    words.set(container[index], { type: 'text', text: describe(imageUrl) })
  }
  for (const { container, index, imageUrl } of collectResponsesImages(body.input)) {
    words.set(container[index], { type: 'input_text', text: describe(imageUrl) })
  }
  return words.size ? replaceParts(body, words) : undefined
}

/** Puts others in the place of these very parts of a request's content and tool results. */
export function replaceParts(body: JsonObject, others: ReadonlyMap<unknown, JsonObject>): JsonObject {
  const replace = (part: JsonObject): unknown => {
    const other = others.get(part)
    // The cache mark moves to the replacement, so that the breakpoint in the conversation survives
    // the exchange.
    if (other) return part.cache_control ? { ...other, cache_control: part.cache_control } : other
    if (part.type !== 'tool_result' || !Array.isArray(part.content)) return part
    const content = mapObjects(part.content, replace)
    // An unchanged result is handed back as the same object, which spares a copy; nested tool
    // results go through the same function.
    return content === part.content ? part : { ...part, content }
  }
  const messages = withList(body, 'messages', (message) => withList(message, 'content', replace))
  // Works on the outcome of the line before, so a body may hold both lists. An item can carry
  // parts in its content, or in its output when it is the result of a call.
  return withList(messages, 'input', (item) => withList(withList(item, 'content', replace), 'output', replace))
}
