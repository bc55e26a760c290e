/*
 * Reduces instructions to one string: parts are joined with nothing between them, and a value that
 * is neither string nor list gives an empty text.
 */
import { isObject } from './json'
import { UnsupportedResponsesFeatureError } from './unsupportedFeature'

export function instructionsText(instructions: unknown): string {
  if (typeof instructions === 'string') return instructions
  if (!Array.isArray(instructions)) return ''
  return instructions
    .map((part, index) => {
      if (!isObject(part) || typeof part.type !== 'string') {
        throw new UnsupportedResponsesFeatureError(`instructions[${index}]`)
      }
      const text =
        part.type === 'refusal' ? part.refusal : /^(input_|output_)?text$/.test(part.type) ? part.text : undefined
      // The path names the part and its type, as in "instructions[2].input_image".
      if (typeof text !== 'string') throw new UnsupportedResponsesFeatureError(`instructions[${index}].${part.type}`)
      return text
    })
    .join('')
}
