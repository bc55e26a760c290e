export interface VideoCapabilities {
  /** Seconds. */
  readonly durations: readonly number[]
  readonly resolutions: readonly string[]
  readonly ratios: readonly string[]
  readonly fps: readonly number[]
  readonly maxImagesByRefMode: Readonly<Record<RefMode, number>>
  /** It can be told to make no sound. */
  readonly supportsAudio: boolean
}

/** What pictures are for: shown in the film, or its first and last moment. */
export type RefMode = 'reference_image' | 'frames'

export interface VideoRequest {
  readonly model: string
  readonly prompt: string
  readonly duration?: number | undefined
  readonly resolution?: string | undefined
  readonly ratio?: string | undefined
  readonly audio?: boolean | undefined
  /** Data or remote addresses. */
  readonly images: readonly string[]
  readonly refMode: RefMode
}

export type VideoPoll =
  | { readonly state: 'succeeded'; readonly url: string }
  | { readonly state: 'failed'; readonly error: string }
  | { readonly state: 'running' }

export interface VideoProvider {
  readonly id: string
  readonly aliases: readonly string[]
  readonly capabilities: VideoCapabilities
  /** Whether a model that the gateway lists is one of this family. */
  isOfFamily(modelId: string): boolean
  /** Answers the name of the task. */
  submit(request: VideoRequest, signal: AbortSignal): Promise<string>
  poll(taskId: string, signal: AbortSignal): Promise<VideoPoll>
}
