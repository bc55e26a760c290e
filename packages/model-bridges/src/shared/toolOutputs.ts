import { isObject, jsonText } from './json'

/** The output of a tool call as text: plain texts as they stand, anything else as JSON. */
export function stringifyToolOutput(output: unknown): string {
  if (typeof output === 'string') return output
  if (Array.isArray(output)) {
    const texts = output.map(plainText)
    if (texts.every((text) => text !== undefined)) return texts.join('\n')
  }
  return jsonText(output)
}

function plainText(part: unknown): string | undefined {
  if (typeof part === 'string') return part
  if (!isObject(part)) return undefined
  return [part.text, part.input_text, part.output_text].find((text) => typeof text === 'string')
}
