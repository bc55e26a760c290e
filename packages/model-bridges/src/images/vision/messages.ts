/*
 * Builds the request that shows an image to a model, in the shape its protocol wants, and reads
 * the words out of the answer. Both exported functions branch on the protocol and treat whatever
 * is neither of the two OpenAI ones as Anthropic Messages, so the answer has to be read with the
 * protocol that the request was built for.
 */
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isObject, isText, objectsOf } from '../../shared/json'
import type { JsonObject } from '../../types'

const VISION_ANTHROPIC_MAX_TOKENS = 4096

export function buildVisionRequestBody(
  protocol: WireProtocol,
  model: string,
  prompt: string,
  image: string,
): JsonObject {
  if (protocol === 'openai-chat') {
    const content = [
      { type: 'text', text: prompt },
      { type: 'image_url', image_url: { url: image } },
    ]
    return { model, messages: [{ role: 'user', content }] }
  }
  if (protocol === 'openai-responses') {
    const content = [
      { type: 'input_text', text: prompt },
      { type: 'input_image', image_url: image },
    ]
    return { model, input: [{ role: 'user', content }] }
  }
  // A base64 data address such as "data:image/png;base64,AA" splits into media_type "image/png"
  // and data "AA"; the s flag lets the data hold line breaks. For another address exec gives null,
  // data stays undefined, and the address goes out as it is.
  const [, media_type, data] = /^data:([^;,]+);base64,(.*)$/s.exec(image) ?? []
  const source = data === undefined ? { type: 'url', url: image } : { type: 'base64', media_type, data }
  const content = [
    { type: 'text', text: prompt },
    { type: 'image', source },
  ]
  return { model, max_tokens: VISION_ANTHROPIC_MAX_TOKENS, messages: [{ role: 'user', content }] }
}

export function extractVisionAnswer(protocol: WireProtocol, answer: unknown): string | undefined {
  if (protocol === 'openai-chat') return extractChatContent(answer)
  if (protocol === 'openai-responses') return extractResponsesContent(answer)
  return joined(objectsOf(isObject(answer) ? answer.content : []).map((block) => block.text))
}

function extractChatContent(answer: unknown): string | undefined {
  const [choice] = objectsOf(isObject(answer) ? answer.choices : [])
  const content = isObject(choice?.message) ? choice.message.content : undefined
  if (typeof content === 'string') return content.trim() ? content : undefined
  return (
    objectsOf(content)
      .map((part) => part.text)
      .filter(isText)
      .join('') || undefined
  )
}

function extractResponsesContent(answer: unknown): string | undefined {
  const items = objectsOf(isObject(answer) ? answer.output : [])
  return joined(
    items.flatMap((item) => {
      // Text may stand in the parts of an item or on the item itself; both are taken, in the order
      // of the output.
      const parts = objectsOf(item.content).filter((part) => part.type === 'output_text' || part.type === 'text')
      return [item.type === 'output_text' ? item.text : undefined, ...parts.map((part) => part.text)]
    }),
  )
}

function joined(texts: readonly unknown[]): string | undefined {
  const text = texts.filter(isText).join('')
  // Blank text counts as no answer; other text keeps its outer whitespace.
  return text.trim() ? text : undefined
}
