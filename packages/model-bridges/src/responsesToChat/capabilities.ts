/** What an upstream's Chat Completions take beyond text and function tools. Whatever is not named is not sent. */
export interface ChatCapabilities {
  /** Where the reasoning effort goes. */
  readonly reasoningField?:
    | 'none'
    | 'reasoning_effort'
    | 'reasoning.effort'
    | 'thinking.type'
    | 'enable_thinking'
    | 'reasoning_split'
  /** By the agent's effort; what is not in it goes out as it is. */
  readonly reasoningEffortMap?: Readonly<Record<string, string | boolean>>
  /** The upstream wants its earlier reasoning back. */
  readonly reasoningHistoryField?: 'reasoning_content'
  readonly toolCallReasoningPlaceholder?: boolean
  readonly googleThoughtSignaturePlaceholder?: boolean
  readonly parallelToolCalls?: boolean
  readonly forceAutoToolChoice?: boolean
  readonly imageInput?: 'image_url' | 'none'
  readonly fileInput?: 'file' | 'none'
  readonly audioInput?: 'input_audio' | 'none'
  /** Off for upstreams whose models may begin an answer with a literal "<think>". */
  readonly inlineReasoning?: boolean
}
