/*
 * Flattens the content of a tool result into one plain string, with a line for each part and a
 * notice in place of each image.
 */
import { isObject, jsonText } from '../shared/json'

const IMAGE_NOTICE =
  '[image omitted: this tool returned an image, but tool results on this provider route are delivered as plain text only, so the image data could not be included. Do NOT guess or fabricate what the image contains. Tell the user the image could not be delivered on the current route, and ask them to paste the relevant content as text or attach the image directly to a chat message instead.]'

export function toolResultToString(content: unknown): string {
  if (content === undefined || content === null) return ''
  if (typeof content === 'string') return content
  // An empty list gives an empty string; a lone object is written as JSON.
  return Array.isArray(content) ? content.map(partText).join('\n') : jsonText(content)
}

function partText(part: unknown): string {
  // Bare values in the list, such as 5 or null, become their string form.
  if (!isObject(part)) return String(part)
  if (part.type === 'text') return String(part.text ?? '')
  // The notice tells the model that something is absent, where dropping the image would hide it.
  return part.type === 'image' ? IMAGE_NOTICE : jsonText(part)
}
