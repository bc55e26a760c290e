import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parseProviderUrl } from '@marnu/model-providers/addresses'

const ASSIGNMENT =
  /^[ \t]*(?:export[ \t]+|set[ \t]+|\$env:)?"?((?:ANTHROPIC|OPENAI)_\w+)"?[ \t]*=[ \t]*(?:"([^"\n]*)"|'([^'\n]*)'|([^\s#]*))/gim

const SERVICES = [
  {
    address: 'ANTHROPIC_BASE_URL',
    keys: ['ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_API_KEY'],
    model: 'ANTHROPIC_MODEL',
    wireProtocol: 'anthropic-messages',
    presetId: 'anthropic-api',
  },
  {
    address: 'OPENAI_BASE_URL',
    keys: ['OPENAI_API_KEY'],
    model: 'OPENAI_MODEL',
    wireProtocol: 'openai-chat',
    presetId: 'openai-api',
  },
] as const

/**
 * The draft that variables of an agent's environment amount to; nothing when they name no key. They come as the lines of a
 * shell, or as the settings file of an agent.
 */
export function readVariables(source: string | JsonRecord): JsonRecord | undefined {
  const variables = typeof source === 'string' ? readAssignments(source) : isRecord(source.env) ? source.env : source
  const textOf = (name: string) => {
    const value = variables[name]
    return typeof value === 'string' ? value.trim() : ''
  }
  for (const { address, keys, model, wireProtocol, presetId } of SERVICES) {
    const key = keys.map(textOf).find(Boolean)
    if (!key) continue
    const baseUrl = textOf(address)
    if (!baseUrl) return { kind: 'custom', presetId, presetApiKey: key }
    const host = parseProviderUrl(baseUrl)?.host ?? 'provider'
    const modelId = textOf(model)
    const runtime = { baseUrl, wireProtocol, models: modelId ? [{ id: modelId, name: modelId }] : [] }
    return {
      kind: 'custom',
      config: { name: host, runtimes: { 'claude-code': runtime, codex: runtime, pi: runtime } },
      keys: { 'claude-code': key, codex: key, pi: key },
    }
  }
  return undefined
}

function readAssignments(text: string): JsonRecord {
  return Object.fromEntries(
    [...text.matchAll(ASSIGNMENT)].map(([, name = '', double, single, bare]) => [
      name.toUpperCase(),
      double ?? single ?? bare,
    ]),
  )
}
