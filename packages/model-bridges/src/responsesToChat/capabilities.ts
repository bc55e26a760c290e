/** What an upstream's Chat Completions take beyond text and function tools. Whatever is not named is not sent. */
export interface ChatCapabilities {
  readonly reasoningField?: 'none' | 'reasoning_effort'
  /** The upstream wants its earlier reasoning back. */
  readonly reasoningHistoryField?: 'reasoning_content'
  readonly toolCallReasoningPlaceholder?: boolean
  readonly googleThoughtSignaturePlaceholder?: boolean
  readonly parallelToolCalls?: boolean
  readonly forceAutoToolChoice?: boolean
  readonly imageInput?: 'image_url' | 'none'
  readonly fileInput?: 'file' | 'none'
  /** Off for upstreams whose models may begin an answer with a literal "<think>". */
  readonly inlineReasoning?: boolean
}
