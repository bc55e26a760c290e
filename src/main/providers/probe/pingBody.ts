import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'

const TEXT = 'ping'
const MAX_TOKENS = 16

/**
 * The smallest request that makes a model answer. OpenAI's protocols get no limit: its name differs between models, and
 * the answer is broken off at its first piece anyway.
 */
export function pingBody(wireProtocol: WireProtocol, model: string): Readonly<Record<string, unknown>> {
  const messages = [{ role: 'user', content: TEXT }]
  switch (wireProtocol) {
    case 'anthropic-messages':
      return { model, max_tokens: MAX_TOKENS, messages, stream: true }
    case 'openai-chat':
      return { model, messages, stream: true }
    case 'openai-responses':
      return { model, input: messages, store: false, stream: true }
    case 'google-generative-ai':
      return {
        contents: [{ role: 'user', parts: [{ text: TEXT }] }],
        generationConfig: { maxOutputTokens: MAX_TOKENS },
      }
  }
}
