/*
 * Finds images in the three request formats, Messages, Chat and Responses, and reports where each
 * one sits. A reference pairs the original content list with an index, not a copy, so
 * container[index] is the image block itself. Images without usable data or address are still
 * listed, just without that field. The last function stands apart and gets the text of the user's
 * latest question.
 */
import { isObject, isText, objectsOf, textOr } from '../shared/json'
import type { JsonObject } from '../types'

export interface ImageRef {
  /** The content list that holds the image. */
  readonly container: readonly unknown[]
  /**
   * Counts all entries of the container, not just images, and holds only as long as nothing is
   * inserted or removed before it.
   */
  readonly index: number
  /** Only of an image that came along. */
  readonly data?: string
  /**
   * In lower case, and empty when the source names no type.
   */
  readonly mediaType: string
}

export interface VisionImageRef {
  readonly container: readonly unknown[]
  readonly index: number
  readonly imageUrl?: string
}

/** The images of a Messages request, those in tool results included. */
export function collectImageRefs(messages: unknown): ImageRef[] {
  return imageBlocks(messages).map(({ container, index, source }) => ({
    container,
    index,
    ...(source.type === 'base64' && isText(source.data) ? { data: source.data } : {}),
    mediaType: textOr(source.media_type, '').toLowerCase(),
  }))
}

export function collectAnthropicImages(messages: unknown): VisionImageRef[] {
  return imageBlocks(messages).map(({ container, index, source }) => {
    // Inline data becomes a data URL, with image/png assumed when no type is given; a url source
    // passes its address through.
    const address =
      source.type === 'base64' && isText(source.data)
        ? `data:${textOr(source.media_type, 'image/png')};base64,${source.data}`
        : source.type === 'url'
          ? source.url
          : undefined
    return { container, index, ...(isText(address) ? { imageUrl: address } : {}) }
  })
}

interface ImageBlock {
  readonly container: readonly unknown[]
  readonly index: number
  readonly source: JsonObject
}

function imageBlocks(messages: unknown): ImageBlock[] {
  const walk = (container: unknown): ImageBlock[] => {
    if (!Array.isArray(container)) return []
    return container.flatMap((block, index) => {
      if (!isObject(block)) return []
      // Inside a tool result the container is that result's own content list, so the index refers
      // to it and not to the message.
      if (block.type === 'tool_result') return walk(block.content)
      return block.type === 'image' ? [{ container, index, source: isObject(block.source) ? block.source : {} }] : []
    })
  }
  return objectsOf(messages).flatMap((message) => walk(message.content))
}

/** The images of a Chat request. */
export function collectChatImages(messages: unknown): VisionImageRef[] {
  return objectsOf(messages).flatMap(({ content }) => {
    if (!Array.isArray(content)) return []
    return content.flatMap((part, index) => {
      if (!isObject(part) || part.type !== 'image_url') return []
      // The address may be given as an object with a url or directly as a string.
      const url = isObject(part.image_url) ? part.image_url.url : part.image_url
      return [{ container: content, index, ...(isText(url) ? { imageUrl: url } : {}) }]
    })
  })
}

export function collectResponsesImages(input: unknown): VisionImageRef[] {
  // Tool outputs can hold images too, so both lists of an item are searched, content first.
  return objectsOf(input).flatMap((item) =>
    [item.content, item.output].flatMap((container) => {
      if (!Array.isArray(container)) return []
      return container.flatMap((part, index) => {
        if (!isObject(part) || part.type !== 'input_image') return []
        const address = isObject(part.image_url) ? part.image_url.url : part.image_url
        return [{ container, index, ...(isText(address) ? { imageUrl: address } : {}) }]
      })
    }),
  )
}

/** What the user asked last: it tells what to look for in an image. */
export function lastResponsesUserText(input: unknown): string {
  const texts = objectsOf(input)
    .filter((item) => item.type === 'message' && item.role === 'user')
    .map((item) => objectsOf(item.content).filter((part) => part.type === 'input_text'))
  // Skips later user messages without input_text parts, such as one with only an image, and falls
  // back to an empty string.
  return (texts.findLast((parts) => parts.length) ?? [])
    .map((part) => textOr(part.text, ''))
    .join('\n')
    .trim()
}
