import type { LocalRuntimeKind } from '@marnu/maker-shared/channels/localModels'

export const RUNTIME_NAMES: Readonly<Record<LocalRuntimeKind, string>> = {
  ollama: 'Ollama',
  'llama-cpp': 'llama.cpp',
  lmstudio: 'LM Studio',
}
