import type { FetchingRuntimeKind, SuggestedModel } from '@marnu/maker-shared/channels/localModels'

const GIGABYTE = 1e9

interface Suggestion {
  readonly name: string
  /** In gigabytes: with the long context that agents need. */
  readonly memory: number
  readonly places: Readonly<Record<FetchingRuntimeKind, { readonly reference: string; readonly size: number }>>
}

/** Models that call tools reliably, the most capable first. */
const SUGGESTIONS: readonly Suggestion[] = [
  {
    name: 'GPT-OSS 120B',
    memory: 96,
    places: {
      ollama: { reference: 'gpt-oss:120b', size: 65 },
      'llama-cpp': { reference: 'hf.co/ggml-org/gpt-oss-120b-GGUF:mxfp4', size: 63 },
    },
  },
  {
    name: 'Qwen3 Coder 30B',
    memory: 32,
    places: {
      ollama: { reference: 'qwen3-coder:30b', size: 19 },
      'llama-cpp': { reference: 'hf.co/unsloth/Qwen3-Coder-30B-A3B-Instruct-GGUF:Q4_K_M', size: 18.6 },
    },
  },
  {
    name: 'GPT-OSS 20B',
    memory: 24,
    places: {
      ollama: { reference: 'gpt-oss:20b', size: 14 },
      'llama-cpp': { reference: 'hf.co/ggml-org/gpt-oss-20b-GGUF:mxfp4', size: 12.1 },
    },
  },
  {
    name: 'Qwen3 8B',
    memory: 16,
    places: {
      ollama: { reference: 'qwen3:8b', size: 5.2 },
      'llama-cpp': { reference: 'hf.co/Qwen/Qwen3-8B-GGUF:Q4_K_M', size: 5 },
    },
  },
  {
    name: 'Qwen3 4B',
    memory: 8,
    places: {
      ollama: { reference: 'qwen3:4b', size: 2.5 },
      'llama-cpp': { reference: 'hf.co/Qwen/Qwen3-4B-GGUF:Q4_K_M', size: 2.5 },
    },
  },
]

/** What to begin with on a computer with so much memory. A little of it never reaches the programs. */
export function recommendForHost(runtime: FetchingRuntimeKind, memoryBytes: number): readonly SuggestedModel[] {
  const fits = ({ memory }: Suggestion) => memoryBytes >= memory * GIGABYTE * 0.95
  const best = SUGGESTIONS.find(fits) ?? SUGGESTIONS.at(-1)
  return SUGGESTIONS.map((suggestion) => {
    const { reference, size } = suggestion.places[runtime]
    const { name } = suggestion
    return {
      runtime,
      reference,
      name,
      sizeBytes: size * GIGABYTE,
      fits: fits(suggestion),
      isRecommended: suggestion === best,
    }
  })
}

/** What a file of a repository is called here, when it is one of the suggested models. */
export function suggestedNameOf(repository: string, file: string): string | undefined {
  return SUGGESTIONS.find(({ places }) => {
    const [place, quantisation = ''] = places['llama-cpp'].reference.split(':')
    return place === `hf.co/${repository}` && file.toLowerCase().includes(quantisation.toLowerCase())
  })?.name
}
