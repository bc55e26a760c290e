/*
 * Derives from a model's published record which field switches its reasoning, whether earlier
 * reasoning is sent back, and how images are passed.
 */
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import type { ChatCapabilities } from '@marnu/model-bridges/responsesToChat/index'
import { providerModelRecord } from '@marnu/model-providers/providerModels'

const REASONING_FIELDS: Readonly<Record<string, ChatCapabilities['reasoningField']>> = {
  openai: 'reasoning_effort',
  openrouter: 'reasoning.effort',
  deepseek: 'thinking.type',
  zai: 'thinking.type',
  qwen: 'enable_thinking',
}

/** What a Chat Completions upstream takes, from what is published about the model at this address. */
export function chatCapabilities(model: CatalogModel | undefined, upstream: string): ChatCapabilities {
  const compat = model && providerModelRecord(model.id, upstream, 'openai-chat')?.execution.pi.compat
  const format = String(compat?.thinkingFormat ?? 'openai')
  // Needs at least one effort in the catalog; a record that is silent about efforts doesn't stand
  // in the way.
  const takesEffort = !!model?.efforts.length && compat?.supportsReasoningEffort !== false
  const keepsReasoning = compat?.requiresReasoningContentOnAssistantMessages === true || format === 'deepseek'
  // Without efforts, 'openai' gives 'none', but 'qwen' still gives 'enable_thinking', since that
  // switch needs no effort. A format missing from the table gives 'none'.
  return {
    reasoningField: takesEffort || format !== 'openai' ? (REASONING_FIELDS[format] ?? 'none') : 'none',
    ...(keepsReasoning ? { reasoningHistoryField: 'reasoning_content' } : {}),
    imageInput: model?.supportsImageInput === false ? 'none' : 'image_url',
  }
}
