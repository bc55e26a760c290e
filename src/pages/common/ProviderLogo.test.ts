/*
 * Checks which service logoAt names for a list of addresses: a placeholder in the host and a
 * region prefix still match, while mixed or unknown hosts give undefined.
 */
import { expect, test } from 'vitest'
import { logoAt } from './ProviderLogo'

test.each([
  [['https://chatgpt.com/backend-api/codex', 'https://api.openai.com/v1'], 'openai'],
  [['https://{resource}.openai.azure.com/openai/v1'], 'azure'],
  [['https://europe-west1-aiplatform.googleapis.com/v1'], 'gemini'],
  [['https://api.openai.com/v1', 'https://api.anthropic.com'], undefined],
  [['https://notopenai.com', 'http://127.0.0.1:1234', undefined, '{endpoint}'], undefined],
])('%j belongs to %s', (addresses, kind) => expect(logoAt(addresses)).toBe(kind))
